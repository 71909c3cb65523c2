#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "record/table.h"

// A hub asks its master for the certificate and the server record of a new bot.
namespace qv::sync {

// The fields from `address` on describe the game server, if one is installed with the bot.
struct MintClientCertRequest {
    std::int64_t hub_id = 0;
    std::string slug;
    std::string server_name;
    std::string address;
    std::uint16_t port = 0;
    std::optional<std::string> rcon_password = {};
    std::optional<std::string> game_log = {};
    std::optional<std::string> server_cfg_path = {};
    std::optional<std::string> rcon_ip = {};

    QV_RECORD(MintClientCertRequest,
              QV_FIELD(hub_id),
              QV_FIELD(slug),
              QV_FIELD(server_name),
              QV_FIELD(address),
              QV_FIELD(port).defaulted(),
              QV_FIELD(rcon_password).defaulted().omit_absent().secret(),
              QV_FIELD(game_log).defaulted().omit_absent(),
              QV_FIELD(server_cfg_path).defaulted().omit_absent(),
              QV_FIELD(rcon_ip).defaulted().omit_absent());
};

// Certificates and key are PEM.
struct MintClientCertResponse {
    std::int64_t server_id = 0;
    std::string ca_cert;
    std::string client_cert;
    std::string client_key;
    std::string master_sync_url;

    QV_RECORD(MintClientCertResponse,
              QV_FIELD(server_id),
              QV_FIELD(ca_cert).logged_by_length(),
              QV_FIELD(client_cert).logged_by_length(),
              QV_FIELD(client_key).secret(),
              QV_FIELD(master_sync_url));
};

}  // namespace qv::sync
