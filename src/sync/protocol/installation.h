#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/table.h"

// Records about installing and controlling a game server, used by bots and hubs.
namespace qv::sync {

// Each word is the systemctl verb.
enum class ServiceAction : std::uint8_t { Start, Stop, Restart, Status, Enable, Disable };

constexpr auto words(ServiceAction) {
    return std::to_array<std::string_view>(
        {"start", "stop", "restart", "status", "enable", "disable"});
}

enum class PortKind : std::uint8_t { Udp, Tcp };

constexpr auto words(PortKind) {
    return std::to_array<std::string_view>({"udp", "tcp"});
}

struct PortProbeResult {
    std::uint16_t port = 0;
    bool available = false;
    bool ss_bound = false;  // listed by `ss`
    bool bind_succeeded = false;
    std::string detail;

    QV_RECORD(PortProbeResult,
              QV_FIELD(port),
              QV_FIELD(available),
              QV_FIELD(ss_bound),
              QV_FIELD(bind_succeeded),
              QV_FIELD(detail));
};

// What an administrator enters in the installation wizard.
struct GameServerWizardParams {
    std::string install_path;
    std::string hostname;
    std::string public_ip;  // may be empty
    std::uint16_t port = 0;
    std::string rcon_password;
    std::string game_mode;  // a game type's name or number
    std::uint16_t max_clients = 0;
    std::optional<std::string> admin_password = {};  // `auth_owners`: clan group IDs, no password
    bool register_systemd = false;
    std::optional<std::string> slug = {};
    bool force_download = false;

    bool operator==(const GameServerWizardParams&) const = default;

    QV_RECORD(GameServerWizardParams,
              QV_FIELD(install_path),
              QV_FIELD(hostname),
              QV_FIELD(public_ip),
              QV_FIELD(port),
              QV_FIELD(rcon_password).secret(),
              QV_FIELD(game_mode),
              QV_FIELD(max_clients),
              QV_FIELD(admin_password).defaulted().omit_absent().secret(),
              QV_FIELD(register_systemd).defaulted(),
              QV_FIELD(slug).defaulted().omit_absent(),
              QV_FIELD(force_download).defaulted());
};

// The content of state/urt-install.json: the game server that belongs to a bot.
struct UrtInstallState {
    std::string slug = {};
    bool files_present = false;
    std::optional<std::string> install_path = {};
    bool configured = false;
    std::optional<std::string> service_name = {};
    std::optional<std::uint16_t> port = {};
    std::optional<std::string> server_cfg_path = {};
    std::optional<std::string> game_log = {};
    std::optional<std::string> net_ip = {};
    std::optional<std::vector<std::string>> extra_args = {};

    bool operator==(const UrtInstallState&) const = default;

    QV_RECORD(UrtInstallState,
              QV_FIELD(slug).defaulted(),
              QV_FIELD(files_present).defaulted(),
              QV_FIELD(install_path).defaulted().omit_absent(),
              QV_FIELD(configured).defaulted(),
              QV_FIELD(service_name).defaulted().omit_absent(),
              QV_FIELD(port).defaulted().omit_absent(),
              QV_FIELD(server_cfg_path).defaulted().omit_absent(),
              QV_FIELD(game_log).defaulted().omit_absent(),
              QV_FIELD(net_ip).defaulted().omit_absent(),
              QV_FIELD(extra_args).defaulted().omit_absent().logged_by_length());
};

}  // namespace qv::sync
