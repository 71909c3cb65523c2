#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/table.h"
#include "record/value.h"

// The configuration that the master keeps for a bot.
namespace qv::sync {

// Keys of [quorvane]. For an absent one the bot keeps its own value.
struct BotSettingsPayload {
    std::optional<std::string> bot_name = {};
    std::optional<std::string> bot_prefix = {};
    std::optional<std::string> log_level = {};

    bool operator==(const BotSettingsPayload&) const = default;

    QV_RECORD(BotSettingsPayload,
              QV_FIELD(bot_name).defaulted().omit_absent(),
              QV_FIELD(bot_prefix).defaulted().omit_absent(),
              QV_FIELD(log_level).defaulted().omit_absent());
};

// One [[plugins]] entry.
struct PluginConfigPayload {
    std::string name;
    bool enabled = true;
    Json settings = {};  // may contain API keys and webhook URLs

    bool operator==(const PluginConfigPayload&) const = default;

    QV_RECORD(PluginConfigPayload,
              QV_FIELD(name),
              QV_FIELD(enabled).defaulted(),
              QV_FIELD(settings).defaulted().secret());
};

// An absent `game_log` or `server_cfg_path` removes that key from the bot's file; the other absent
// fields leave the file as it is.
struct ServerConfigPayload {
    std::string address;
    std::uint16_t port = 0;
    std::string rcon_password;
    std::optional<std::string> game_log = {};
    std::optional<std::string> server_cfg_path = {};
    std::optional<std::string> rcon_ip = {};
    std::optional<std::uint16_t> rcon_port = {};
    std::optional<double> delay = {};
    std::optional<BotSettingsPayload> bot = {};
    std::optional<std::vector<PluginConfigPayload>> plugins = {};  // the whole list

    bool operator==(const ServerConfigPayload&) const = default;

    QV_RECORD(ServerConfigPayload,
              QV_FIELD(address),
              QV_FIELD(port),
              QV_FIELD(rcon_password).secret(),
              QV_FIELD(game_log).defaulted(),
              QV_FIELD(server_cfg_path).defaulted().omit_absent(),
              QV_FIELD(rcon_ip).defaulted().omit_absent(),
              QV_FIELD(rcon_port).defaulted().omit_absent(),
              QV_FIELD(delay).defaulted().omit_absent(),
              QV_FIELD(bot).defaulted().omit_absent(),
              QV_FIELD(plugins).defaulted().omit_absent());
};

struct ConfigSync {
    std::int64_t server_id = 0;
    std::string config_json;  // a ServerConfigPayload, or empty when there is none
    std::int64_t config_version = 0;

    QV_RECORD(ConfigSync,
              QV_FIELD(server_id),
              QV_FIELD(config_json).logged_by_length(),
              QV_FIELD(config_version));
};

}  // namespace qv::sync
