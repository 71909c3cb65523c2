#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "config/config.h"
#include "gamefiles/server_cfg.h"
#include "host/drop_in_text.h"
#include "host/environment.h"
#include "host/ports.h"
#include "hub/steps.h"
#include "sync/protocol/installation.h"

namespace qv::hub {

// The game servers of a hub: each has a directory under the install root and, if registered, an
// instance of "urt@.service". Every function that takes a slug throws Error for an invalid one
// before it does anything. The class keeps no state.
class GameServerManager {
public:
    GameServerManager(const HubSection& settings, host::Environment environment);

    // Absolute.
    std::filesystem::path install_path(std::string_view slug) const;
    // Its registered service, if any. The bot's own page can install the game anywhere.
    host::SiblingInstance service(const std::string& slug) const;
    // The `sv_hostname` in its server.cfg; nullopt when there is no such file.
    std::optional<std::string> hostname(std::string_view slug) const;

    // Where its bot sends RCON when the start line has that `net_ip`. Without one there, the
    // `net_ip` of server.cfg applies.
    std::string rcon_ip(std::string_view slug, std::string_view net_ip) const;

    // The ports as a new server sees them, and as the server with that slug does.
    host::GamePorts ports() const;
    host::GamePorts ports_for(const std::string& slug) const;

    // Throws Error when a server with these parameters cannot be installed here.
    void validate(std::string_view slug, const sync::GameServerWizardParams& params) const;

    // Installing a game server takes two steps: download() gets the game unless it is there, and
    // configure() writes server.cfg and, with `register_systemd`, enables and starts the unit, or
    // restarts it if it was running; it must then keep running. It returns the new path of an
    // earlier server.cfg. Both throw Error and undo nothing.
    void download(const std::string& slug, bool force, const std::stop_token& stop) const;
    std::optional<std::filesystem::path> configure(
        const std::string& slug, const sync::GameServerWizardParams& params) const;

    // Rewrites the start line and restarts the unit; the first failed step is the last one. Throws
    // Error, with nothing changed, for invalid values, a missing installation, a taken port or an
    // address that this host does not have.
    Steps reconfigure(const std::string& slug, const host::UrtExecParams& exec) const;

    // The port of the service that runs the game in install_path(), if there is one.
    std::optional<std::uint16_t> service_port(const std::string& slug) const;

    // Runs every step, whatever the outcome of the earlier ones.
    Steps remove(const std::string& slug) const;

private:
    std::optional<gamefiles::ServerCfg> read_server_cfg(std::string_view slug) const;
    void register_instance(const std::string& slug, std::uint16_t port) const;
    // Throws Error if the unit runs the game of another directory.
    void require_own_service(const std::string& slug) const;
    void require_free_port(const std::string& slug, std::uint16_t port) const;

    std::filesystem::path root_;
    host::Environment environment_;
};

}  // namespace qv::hub
