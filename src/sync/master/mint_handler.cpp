#include <arpa/inet.h>

#include "base/file.h"
#include "net/certificates.h"
#include "net/listen.h"
#include "sync/master/handlers.h"
#include "sync/protocol/mint.h"
#include "sync/protocol/server_config.h"

namespace qv::sync::internal {
namespace {

// Runs one step. Its Error is answered with 500, the label and the error's message.
template <class Step>
auto run_step_or_500(std::string_view label, Step step) try {
    return step();
} catch (const Error& error) {
    throw net::RequestError(500, "{}: {}", label, error.what());
}

bool is_public(std::string address) {
    // This is how a listener on "[::]" sees its IPv4 peers.
    constexpr std::string_view mapped = "::ffff:";
    if (address.starts_with(mapped)) address.erase(0, mapped.size());

    in_addr ipv4{};
    if (inet_pton(AF_INET, address.c_str(), &ipv4) != 1) return address != "::" && address != "::1";
    const std::uint32_t bits = ntohl(ipv4.s_addr);
    const std::uint32_t first = bits >> 24;
    const std::uint32_t second = (bits >> 16) & 0xFF;
    return bits != 0 && first != 10 && first != 127 &&
           !(first == 172 && second >= 16 && second < 32) && !(first == 192 && second == 168);
}

// The address of the new bot's game server; empty when there is no source for it.
std::string choose_address(const MintClientCertRequest& request, const Hub& hub,
                           const net::Request& connection) {
    if (is_known_address(request.address)) return request.address;
    const auto chosen = [&](std::string_view message, const std::string& address) {
        log::info(message, {{"hub_id", hub.id}, {"slug", request.slug}, {"addr", address}});
        return address;
    };
    if (is_known_address(hub.address)) {
        return chosen("mint-client-cert: using hub's registered address", hub.address);
    }
    if (is_public(connection.peer_address)) {
        return chosen("mint-client-cert: using TLS peer IP as fallback public address",
                      connection.peer_address);
    }
    log::warn(
        "mint-client-cert: no address supplied, hub has no known address, and peer IP is not "
        "public",
        {{"hub_id", hub.id},
         {"slug", request.slug},
         {"peer", net::address_text(connection.peer_address, connection.peer_port)}});
    return {};
}

std::optional<std::string> seed_config(const MintClientCertRequest& request,
                                       const std::string& address) {
    const std::string password = request.rcon_password.value_or("");
    if (request.port == 0 || password.empty()) {
        log::warn("mint-client-cert: NOT seeding config_json (missing port or rcon_password)",
                  {{"hub_id", request.hub_id},
                   {"port", request.port},
                   {"rcon_present", !password.empty()}});
        return std::nullopt;
    }
    log::info("mint-client-cert: seeding initial config_json for new hub-installed server",
              {{"hub_id", request.hub_id},
               {"port", request.port},
               {"address_present", !address.empty()},
               {"game_log_present", request.game_log.has_value()},
               {"server_cfg_path_present", request.server_cfg_path.has_value()}});
    const std::string fallback = request.rcon_ip.value_or("0.0.0.0");
    return record::to_json(ServerConfigPayload{.address = address.empty() ? fallback : address,
                                               .port = request.port,
                                               .rcon_password = password,
                                               .game_log = request.game_log,
                                               .server_cfg_path = request.server_cfg_path,
                                               .rcon_ip = request.rcon_ip});
}

}  // namespace

Response handle_mint_client_cert(const Call& call) {
    const auto request = call.body<MintClientCertRequest>();
    const auto hub = absent_on_store_error([&] { return call.authorize_hub(request.hub_id); });
    if (!hub) return Response::text(404, "Unknown hub_id");

    const MasterSection& config = call.options.config;
    const std::string ca_cert =
        run_step_or_500("read CA cert", [&] { return read_file(config.ca_cert); });
    const std::string ca_key =
        run_step_or_500("read CA key", [&] { return read_file(config.ca_key); });
    const net::CertFiles minted = run_step_or_500("mint cert", [&] {
        return net::generate_client_cert(ca_cert, ca_key,
                                         fmt::format("hub:{}:{}", hub->id, request.slug));
    });

    GameServer server;
    server.name = request.server_name;
    server.address = choose_address(request, *hub, call.request);
    server.port = request.port;
    server.config_json = seed_config(request, server.address);
    server.config_version = 1;
    server.cert_fingerprint = minted.fingerprint;
    // The bot runs the hub's executable and would replace it from its own channel.
    server.update_channel = hub->update_channel;
    server.update_enabled = hub->update_enabled;
    server.hub_id = hub->id;
    server.slug = request.slug;
    server.id = run_step_or_500("save server", [&] { return call.storage().save_server(server); });

    return json(MintClientCertResponse{server.id, ca_cert, minted.cert_pem, minted.key_pem,
                                       master_sync_url(call.options.public_ip, config)});
}

}  // namespace qv::sync::internal
