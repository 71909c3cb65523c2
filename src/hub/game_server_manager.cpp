#include "hub/game_server_manager.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <fstream>

#include "base/directory.h"
#include "base/error_prefix.h"
#include "base/file.h"
#include "base/file_lock.h"
#include "base/log.h"
#include "base/text.h"
#include "host/game_config.h"
#include "host/game_units.h"
#include "host/install_layout.h"
#include "host/public_address.h"
#include "host/validation.h"
#include "record/log_text.h"

namespace qv::hub {
namespace {

namespace fs = std::filesystem;

bool mentions(const Error& error, std::initializer_list<std::string_view> phrases) {
    const std::string_view text = error.what();
    return std::ranges::any_of(
        phrases, [&](std::string_view phrase) { return text.find(phrase) != text.npos; });
}

std::string systemctl_failure(std::string_view verb, const std::string& unit, const Error& error) {
    return fmt::format("systemctl {} {} failed: {}", verb, unit, error.what());
}

Step stop_step(const std::string& unit) {
    try {
        host::systemctl("stop", unit);
        return {"stop_urt", true, "Stopped " + unit};
    } catch (const Error& error) {
        if (mentions(error, {"not loaded", "could not be found"})) {
            return {"stop_urt", true, unit + " not loaded — nothing to stop"};
        }
        log::warn("systemctl stop urt@ failed", {{"error", error.what()}, {"unit", unit}});
        return {"stop_urt", false, systemctl_failure("stop", unit, error)};
    }
}

Step disable_step(const std::string& unit) {
    try {
        host::systemctl("disable", unit);
        return {"disable_urt", true, "Disabled " + unit};
    } catch (const Error& error) {
        if (mentions(error, {"does not exist", "not loaded", "No such file"})) {
            return {"disable_urt", true, unit + " already disabled"};
        }
        log::warn("systemctl disable urt@ failed", {{"error", error.what()}, {"unit", unit}});
        return {"disable_urt", false, systemctl_failure("disable", unit, error)};
    }
}

Step rewrite_step(const host::DropIn& drop_in, std::string_view text) {
    const std::string path = drop_in.path();
    try {
        drop_in.write(text);
        return {"write_dropin", true, "Rewrote " + path};
    } catch (const Error& error) {
        return {"write_dropin", false, fmt::format("sudo tee {} failed: {}", path, error.what())};
    }
}

Step restart_step(const std::string& unit) {
    try {
        host::systemctl("restart", unit);
        return {"restart_unit", true, "Restarted " + unit};
    } catch (const Error& error) {
        return {"restart_unit", false, systemctl_failure("restart", unit, error)};
    }
}

Steps unregister_steps(const std::string& unit, const host::DropIn& drop_in) {
    // A bot without a hub on this host can have a game server with the same slug.
    if (host::names_another_user(drop_in.read().value_or(""))) {
        return {{"stop_urt", true, unit + " belongs to another user — skipped"}};
    }
    Steps steps;
    if (path_exists(drop_in.path())) {
        steps.push_back(stop_step(unit));
        steps.push_back(disable_step(unit));
    } else {
        steps.push_back({"stop_urt", true, unit + " not registered — skipped"});
        steps.push_back({"disable_urt", true, unit + " not registered — skipped"});
    }
    if (path_exists(drop_in.directory())) {
        steps.push_back(remove_drop_in_step("remove_urt_dropin", drop_in,
                                            "Failed to remove urt@ drop-in dir via sudo"));
    } else {
        steps.push_back(
            {"remove_urt_dropin", true, drop_in.directory().string() + " already absent"});
    }
    steps.push_back(daemon_reload_step());
    return steps;
}

// The marker outlasts the game data, so that what an interrupted removal leaves does not pass for a
// whole game. A disk that is too full for it must not prevent the removal.
Step remove_game_step(const fs::path& directory) {
    const auto remove = [](const fs::path& path) {
        return remove_directory_step("remove_install_dir", path,
                                     "Failed to remove UrT install dir");
    };
    std::error_code ignored;
    if (fs::is_symlink(directory, ignored)) return remove(directory);  // its target stays
    // On NFS and FUSE, a file that is still open would keep the directory from being removed.
    std::ofstream(host::incomplete_marker_path(directory)).close();
    Step data = remove(host::game_data_dir(directory));
    return data.ok ? remove(directory) : data;
}

}  // namespace

GameServerManager::GameServerManager(const HubSection& settings, host::Environment environment)
    : root_(fs::weakly_canonical(fs::absolute(settings.urt_install_root))),
      environment_(std::move(environment)) {}

fs::path GameServerManager::install_path(std::string_view slug) const {
    host::validate_slug(slug);
    return root_ / slug;
}

host::SiblingInstance GameServerManager::service(const std::string& slug) const {
    const auto instances = host::scan_sibling_urt_instances(environment_.unit_dir);
    const auto found = std::ranges::find(instances, slug, &host::SiblingInstance::slug);
    return found == instances.end() ? host::SiblingInstance{slug} : *found;
}

std::optional<gamefiles::ServerCfg> GameServerManager::read_server_cfg(
    std::string_view slug) const {
    const auto text = try_read_file(host::server_cfg_path(install_path(slug)));
    if (!text) return std::nullopt;
    return gamefiles::parse_server_cfg(*text);
}

std::optional<std::string> GameServerManager::hostname(std::string_view slug) const {
    const auto cfg = read_server_cfg(slug);
    if (!cfg) return std::nullopt;
    return cfg->value("sv_hostname").value_or("");
}

std::string GameServerManager::rcon_ip(std::string_view slug, std::string_view net_ip) const {
    if (!host::is_unspecified_address(net_ip)) return host::rcon_ip_for(net_ip);
    const auto cfg = read_server_cfg(slug);
    return host::rcon_ip_for(host::net_ip_for(cfg ? cfg->value("net_ip").value_or("") : ""));
}

host::GamePorts GameServerManager::ports() const {
    return {host::list_listeners(), host::scan_sibling_urt_instances(environment_.unit_dir)};
}

host::GamePorts GameServerManager::ports_for(const std::string& slug) const {
    return {host::list_listeners(), host::scan_sibling_urt_instances(environment_.unit_dir), slug,
            host::main_pid(host::game_unit(slug))};
}

void GameServerManager::require_free_port(const std::string& slug, std::uint16_t port) const {
    const host::GamePorts known = ports_for(slug);
    const auto conflict = known.conflict(port);
    if (!conflict) return;
    const auto others = known.suggest(port, 3);
    if (others.empty()) throw Error(*conflict);
    throw Error("{} Try one of: {}", *conflict, fmt::join(others, ", "));
}

void GameServerManager::require_own_service(const std::string& slug) const {
    const host::DropIn drop_in = host::game_drop_in(environment_.unit_dir, slug);
    if (host::names_another_user(drop_in.read().value_or(""))) return;  // cannot be overwritten
    const std::string directory = canonical_or_unchanged(install_path(slug));
    const std::optional<std::string> other = service(slug).working_dir;
    if (!other || other == directory || !path_exists(*other)) return;
    throw Error(
        "urt@{} runs the game in {}. Reinstall it on the bot's page, under Settings > Game server.",
        slug, *other);
}

void GameServerManager::validate(std::string_view slug,
                                 const sync::GameServerWizardParams& params) const {
    const fs::path directory = install_path(slug);
    if (params.register_systemd) {
        host::validate_unit_path(canonical_or_unchanged(directory));
        if (!host::has_game_template(environment_.unit_dir)) {
            throw Error(
                "systemd scaffolding is missing. Run 'sudo bash install-qv.sh' on this hub host.");
        }
        require_own_service(std::string(slug));
    } else {
        host::require_stopped(environment_.unit_dir, slug);
    }
    host::validate_game_settings(params);
}

void GameServerManager::download(const std::string& slug, bool force,
                                 const std::stop_token& stop) const {
    const std::string directory = install_path(slug);
    if (host::has_game_files(directory) && !force) {
        log::info("UrT files already present — skipping download",
                  {{"slug", slug}, {"path", directory}});
        return;
    }
    const std::string cache = root_ / ".cache";
    log::info("Downloading UrT 4.3 for hub-managed game server (cached)",
              {{"slug", slug}, {"path", directory}, {"cache", cache}});
    with_error_prefix("UrT download failed", [&] {
        host::download_and_extract_game(environment_.mirrors, directory, cache, stop);
    });
}

std::optional<fs::path> GameServerManager::configure(
    const std::string& slug, const sync::GameServerWizardParams& params) const {
    const fs::path directory = install_path(slug);
    auto earlier_cfg =
        host::write_game_config(directory, host::generate_server_cfg(params, params.hostname));
    log::info("Wrote server.cfg",
              {{"slug", slug}, {"cfg", host::server_cfg_path(directory).string()}});

    if (!params.register_systemd) return earlier_cfg;
    try {
        register_instance(slug, params.port);
    } catch (const Error& error) {
        log::warn("urt game-server registration failed", {{"slug", slug}, {"error", error.what()}});
        throw;
    }
    return earlier_cfg;
}

void GameServerManager::register_instance(const std::string& slug, std::uint16_t port) const {
    // No bot may choose the port between this check and the unit that names it.
    Descriptor lock = lock_for_replacement(environment_.unit_dir);
    require_free_port(slug, port);
    const std::string unit =
        host::register_game_unit(host::DropInAuthor::Hub, environment_.unit_dir, slug,
                                 canonical_or_unchanged(install_path(slug)), port);
    lock.close();
    host::systemctl(host::active_state(unit) == "active" ? "restart" : "start", unit);
    host::require_running(unit, environment_.start_check_period);
}

Steps GameServerManager::reconfigure(const std::string& slug,
                                     const host::UrtExecParams& exec) const {
    const fs::path directory = canonical_or_unchanged(install_path(slug));
    host::validate_extra_args(exec.extra_args);
    host::validate_net_ip(exec.net_ip);
    const std::string net_ip(trim(exec.net_ip));
    if (host::is_routable_ipv4(net_ip) && !host::is_local_address(net_ip)) {
        throw Error("Invalid net_ip '{}': this host does not have that address", net_ip);
    }
    const auto executable = host::find_urt_binary(directory);
    if (!executable) {
        throw Error("No UrT dedicated binary found under {} — install appears incomplete.",
                    directory.string());
    }
    const host::DropIn drop_in = host::game_drop_in(environment_.unit_dir, slug);
    if (!path_exists(drop_in.path())) {
        throw Error("urt@{} is not installed (no drop-in at {}). Install it via the wizard first.",
                    slug, drop_in.path().string());
    }
    require_own_service(slug);
    require_free_port(slug, exec.port);
    const std::string text =
        host::render_game_drop_in(host::DropInAuthor::Hub, slug, directory, *executable, exec);

    Steps steps = {{"probe_port", true, fmt::format("UDP port {} is available", exec.port)}};
    steps.push_back(rewrite_step(drop_in, text));
    if (all_ok(steps)) steps.push_back(daemon_reload_step());
    if (all_ok(steps)) steps.push_back(restart_step(host::game_unit(slug)));
    return steps;
}

std::optional<std::uint16_t> GameServerManager::service_port(const std::string& slug) const {
    const host::SiblingInstance known = service(slug);
    const bool runs_own_game = known.working_dir == canonical_or_unchanged(install_path(slug));
    return runs_own_game ? known.port : std::nullopt;
}

Steps GameServerManager::remove(const std::string& slug) const {
    const fs::path directory = install_path(slug);
    const std::string unit = host::game_unit(slug);
    const host::DropIn drop_in = host::game_drop_in(environment_.unit_dir, slug);
    log::info("remove_game_server starting", {{"slug", slug}});

    Steps steps = unregister_steps(unit, drop_in);
    steps.push_back(remove_game_step(directory));

    if (all_ok(steps)) {
        log::info("remove_game_server completed cleanly", {{"slug", slug}});
    } else {
        log::warn("remove_game_server finished with failures",
                  {{"slug", slug}, {"steps", record::log_text(steps)}});
    }
    return steps;
}

}  // namespace qv::hub
