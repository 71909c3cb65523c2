#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "host/public_address.h"
#include "sync/master/server_config.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;
using sync::response::InstallComplete;

constexpr std::size_t max_probed_ports = 64;

struct ProbePortsRequest {
    std::vector<std::uint16_t> ports;
    std::optional<std::string> kind;

    QV_RECORD(ProbePortsRequest,
              QV_FIELD(ports),
              QV_FIELD(kind).defaulted());
};

std::string first_address(std::initializer_list<std::string_view> candidates) {
    for (const std::string_view candidate : candidates) {
        if (!host::is_unspecified_address(candidate)) return std::string(trim(candidate));
    }
    return "0.0.0.0";
}

std::string default_game_file(std::string_view install_path, std::string_view name) {
    while (install_path.ends_with('/')) install_path.remove_suffix(1);
    return fmt::format("{}/q3ut4/{}", install_path, name);
}

// Sets the game server's fields from the bot's report, or else from what the wizard sent.
sync::ServerConfigPayload installed_config(const GameServer& server, const InstallComplete& report,
                                           const sync::GameServerWizardParams& wizard) {
    auto config = sync::readable_config(server).value_or(sync::ServerConfigPayload{});
    // Installing only the files reports no port: the wizard's then belongs to another attempt.
    config.port = report.port == 0 ? wizard.port : report.port.value_or(0);
    if (config.port == 0) throw Error("missing port (no value from client or wizard stash)");

    config.rcon_password = report.rcon_password.value_or("");
    if (config.rcon_password.empty()) config.rcon_password = wizard.rcon_password;
    if (config.rcon_password.empty()) {
        throw Error("missing rcon_password (no value from client or wizard stash)");
    }

    config.address = first_address({report.public_ip.value_or(""), wizard.public_ip, server.address,
                                    report.rcon_ip.value_or("")});
    if (report.rcon_ip) {
        config.rcon_ip = report.rcon_ip;
        if (config.rcon_port) config.rcon_port = config.port;
    }
    config.game_log = report.game_log.value_or(default_game_file(report.install_path, "games.log"));
    config.server_cfg_path =
        report.server_cfg_path.value_or(default_game_file(report.install_path, "server.cfg"));
    return config;
}

// A new version restarts the bot, so an unchanged configuration is not saved again.
void auto_persist_install_config(sync::Master& master, Storage::Id server_id,
                                 const InstallComplete& report) {
    // The bot repeats its report until it restarts. Somebody may have edited the configuration.
    if (master.saved_installs.get(server_id) == report) return;
    const auto wizard = master.wizard_stash.get(server_id).value_or(sync::GameServerWizardParams{});
    bool changed = false;
    const auto change = [&](GameServer& server) -> std::optional<sync::ServerConfigPayload> {
        const sync::ServerConfigPayload config = installed_config(server, report, wizard);
        changed = config != sync::readable_config(server);
        if (!changed) return std::nullopt;
        server.address = config.address;
        server.port = config.port;
        return config;
    };
    if (!sync::change_server_config(master.storage, &master, server_id, change)) {
        throw Error("Server not found");
    }
    master.wizard_stash.erase(server_id);
    master.saved_installs.set(server_id, report);
    if (!changed) return;
    log::info(
        "Wizard install config auto-persisted to servers.config_json (all fields populated from "
        "wizard + client)",
        {{"server_id", server_id}});
}

void on_install_complete(sync::Master& master, Storage::Id server_id,
                         const InstallComplete& report) try {
    log::info("InstallComplete received; attempting auto-persist",
              {{"server_id", server_id},
               {"install_path", report.install_path},
               {"game_log_present", report.game_log.has_value()},
               {"port_present", report.port.has_value()},
               {"rcon_password_present", !report.rcon_password.value_or("").empty()},
               {"server_cfg_path_present", report.server_cfg_path.has_value()},
               {"public_ip_present", !report.public_ip.value_or("").empty()}});
    auto_persist_install_config(master, server_id, report);
} catch (const Error& error) {
    log::warn("Failed to auto-persist wizard install config",
              {{"server_id", server_id}, {"error", error.what()}});
    // The other errors mean that there is nothing to save, as after installing only the files.
    if (dynamic_cast<const StorageError*>(&error) == nullptr) return;
    throw CommandFailure(
        500, "The game is installed, but the bot's configuration was not saved: {}", error.what());
}

Response install_game_server(const Call& call) {
    const ManagedBot bot(call);
    const auto request = call.body<sync::request::InstallGameServer>();
    log::info("Starting game server install on client",
              {{"server_id", bot.id()}, {"path", request.install_path}});
    return bot.relay(request, 300s);
}

Response install_status(const Call& call) {
    const ManagedBot bot(call);
    const sync::ClientResponse answer = bot.ask(sync::request::InstallStatus{}, 30s);
    if (const auto* report = std::get_if<InstallComplete>(&answer)) {
        on_install_complete(require_master_for_servers(call), bot.id(), *report);
    }
    return json(record::to_value(answer));
}

Response wizard_suggest(const Call& call) {
    return ManagedBot(call).relay(sync::request::SuggestInstallDefaults{}, 15s);
}

Response wizard_probe_ports(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<ProbePortsRequest>();
    if (body.ports.empty()) throw CommandFailure(400, "ports list is required");
    if (body.ports.size() > max_probed_ports) {
        throw CommandFailure(400, "too many ports (max {})", max_probed_ports);
    }
    const bool is_tcp = equal_ignoring_ascii_case(body.kind.value_or(""), "tcp");
    const auto kind = is_tcp ? sync::PortKind::Tcp : sync::PortKind::Udp;
    return bot.relay(sync::request::DetectPorts{body.ports, kind}, 30s);
}

Response wizard_install(const Call& call) {
    const ManagedBot bot(call);
    const auto params = call.body<sync::GameServerWizardParams>();
    if (trim(params.rcon_password).empty()) throw CommandFailure(400, "RCON password is required");
    if (params.port == 0) throw CommandFailure(400, "port must be > 0");
    if (trim(params.install_path).empty()) throw CommandFailure(400, "install_path is required");

    sync::Master& master = require_master_for_servers(call);
    master.wizard_stash.set(bot.id(), params);
    master.saved_installs.erase(bot.id());
    return bot.relay(sync::request::InstallGameServerWizard{params}, 30s);
}

Response wizard_service_action(const Call& call) {
    const ManagedBot bot(call);
    const std::string word = lower(call.path.text("action"));
    const auto action = record::from_word<sync::ServiceAction>(word);
    if (!action) throw CommandFailure(400, "unknown service action: {}", word);
    return bot.relay(sync::request::GameServerService{*action}, 30s);
}

}  // namespace

RouteTable managed_install_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/servers/:id/install-server", AdminOnly, install_game_server,
         "Start installing the game server's files"},
        {"GET", "/servers/:id/install-status", AdminOnly, install_status,
         "An installation's progress; a finished one is saved as the bot's configuration"},
        {"GET", "/servers/:id/wizard/suggest", AdminOnly, wizard_suggest,
         "Suggested installation settings"},
        {"POST", "/servers/:id/wizard/probe-ports", AdminOnly, wizard_probe_ports,
         "Check which ports are free on the bot's host"},
        {"POST", "/servers/:id/wizard/install", AdminOnly, wizard_install,
         "Start installing and configuring a game server"},
        {"POST", "/servers/:id/wizard/service/:action", AdminOnly, wizard_service_action,
         "Start, stop, restart, enable, disable or query the game server's service"},
    };
    return routes;
}

}  // namespace qv::web
