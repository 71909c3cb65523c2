#include "sync/handlers/wizard.h"

#include "base/ascii.h"
#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "base/file_lock.h"
#include "base/home.h"
#include "base/log.h"
#include "base/text.h"
#include "gamefiles/paths.h"
#include "host/game_config.h"
#include "host/game_units.h"
#include "host/install_layout.h"
#include "host/install_or_restore.h"
#include "host/install_state.h"
#include "host/ports.h"
#include "host/public_address.h"
#include "host/validation.h"

namespace qv::sync {
namespace {

namespace fs = std::filesystem;
using Siblings = std::vector<host::SiblingInstance>;

// "my-server-1" for "My Server #1!".
std::string slug_from_name(std::string name) {
    for (char& c : name) {
        if (!is_ascii_alphanumeric(c)) c = ' ';
    }
    const auto parts = qv::words(name);
    return lower(join({parts.begin(), parts.end()}, "-"));
}

// Empty if it is unknown.
std::string choose_public_address(const std::string& typed, const host::Environment& environment,
                                  const std::stop_token& stop) {
    const auto found = host::find_public_address(typed, environment.ip_echo_services,
                                                 host::is_routable_ipv4, stop);
    if (!found) {
        log::warn("Public IP auto-detection failed; master will fall back to client peer IP");
        return {};
    }
    if (found->service) {
        log::info("Auto-detected public IP for wizard install", {{"ip", found->address}});
    }
    return found->address;
}

std::uint16_t choose_port(std::uint16_t requested, const std::string& slug,
                          const Siblings& siblings) {
    const host::GamePorts ports(host::list_listeners(PortKind::Udp), siblings, slug,
                                host::main_pid(host::game_unit(slug)));
    const auto port = ports.pick(requested);
    if (!port) {
        const host::NearPorts near(requested);
        throw Error("UDP port {} is in use and no free port was found in {}..={} or {}..={}",
                    requested, near.first, near.last, host::first_game_port, host::last_game_port);
    }
    if (port != requested) {
        log::warn("Requested UDP port is in use; auto-selecting next free port",
                  {{"requested", requested}, {"selected", *port}});
    }
    return *port;
}

// Ports need no check: choose_port() avoids those of the siblings.
void check_sibling_conflicts(const Siblings& siblings, const std::string& slug,
                             const GameServerWizardParams& params) {
    const std::string directory = canonical_or_unchanged(params.install_path);
    for (const host::SiblingInstance& sibling : siblings) {
        if (!sibling.working_dir) continue;
        const bool same_directory = sibling.working_dir == directory;
        if (sibling.slug != slug && same_directory) {
            throw Error(
                "Install path '{}' is already used by managed instance 'urt@{}.service'. Each "
                "client must have its own install directory.",
                params.install_path, sibling.slug);
        }
        if (sibling.slug == slug && !same_directory && !params.force_download) {
            throw Error(
                "Another managed game server already uses slug '{}' at '{}'. Choose a different "
                "slug or uninstall the other instance first.",
                slug, *sibling.working_dir);
        }
    }
}

void check_request(const GameServerWizardParams& params, const std::string& slug,
                   const WizardContext& wizard, const fs::path& unit_dir) {
    const auto previous = host::read_install_state(wizard.state_file);
    if (previous && previous->configured && !params.force_download) {
        throw Error("This client already has a configured game server. Uninstall it first.");
    }
    host::validate_slug(slug);
    gamefiles::reject_nul(params.install_path);
    if (params.register_systemd) host::validate_unit_path(params.install_path);
    if (params.register_systemd && !host::has_game_template(unit_dir)) {
        throw Error(
            "systemd scaffolding is missing on this host. Run 'sudo bash install-qv.sh --add-urt' "
            "on the client machine to install it, then retry.");
    }
    if (!params.register_systemd) host::require_stopped(unit_dir, slug);
    host::validate_game_settings(params);
}

void record_installation(const WizardContext& wizard, const UrtInstallState& state) {
    try {
        host::write_install_state(wizard.state_file, state);
    } catch (const Error& error) {
        log::warn("Failed to persist install-state marker (install still succeeded)",
                  {{"error", error.what()}, {"path", wizard.state_file.string()}});
    }
}

}  // namespace

WizardContext WizardContext::from_config(const fs::path& config_path,
                                         const std::string& server_name) {
    const auto home = home_dir();
    if (!home || config_path.empty()) {
        throw Error("Unable to derive wizard context from config path");
    }
    const fs::path client_dir = fs::absolute(config_path).lexically_normal().parent_path();
    const fs::path state_file = host::install_state_path(client_dir);
    const auto state = host::read_install_state(state_file);
    const std::string name = client_dir.filename();
    std::string slug = slug_from_name(server_name);
    if (name.starts_with("qv-") && is_utf8(name)) slug = name.substr(3);
    if (state && !state->slug.empty()) slug = state->slug;
    return {slug, server_name, state_file, *home};
}

response::InstallComplete run_wizard_install(GameServerWizardParams params,
                                             const WizardContext& wizard,
                                             const host::Environment& environment, InstallJob& job,
                                             const std::stop_token& stop) {
    const std::string slug = params.slug.value_or(wizard.slug);
    params.install_path = expand_home(params.install_path);
    const std::string directory = params.install_path;
    check_request(params, slug, wizard, environment.unit_dir);
    params.public_ip = choose_public_address(params.public_ip, environment, stop);
    check_sibling_conflicts(host::scan_sibling_urt_instances(environment.unit_dir), slug, params);

    std::optional<std::string> service;
    const auto download = [&] {
        if (host::has_game_files(directory) && !params.force_download) {
            log::info("UrT files already present — skipping download", {{"path", directory}});
        } else {
            job.set_stage("downloading", 10);
            host::download_and_extract_game(environment.mirrors, directory, std::nullopt, stop);
        }
    };
    host::install_game_or_restore(environment.unit_dir, slug, directory, download, [&] {
        job.set_stage("configuring", 75);
        // No other bot may choose a port between this choice and the unit that names it.
        Descriptor lock;
        if (params.register_systemd) lock = lock_for_replacement(environment.unit_dir, stop);
        params.port =
            choose_port(params.port, slug, host::scan_sibling_urt_instances(environment.unit_dir));
        host::write_game_config(directory, host::generate_server_cfg(params, wizard.server_name));

        if (params.register_systemd) {
            job.set_stage("registering-service", 88);
            service = host::register_game_unit(host::DropInAuthor::Wizard, environment.unit_dir,
                                               slug, directory, params.port);
        }
    });

    const auto state = host::configured_install_state(wizard.slug, directory, params.port, service);
    record_installation(wizard, state);
    log::info("Install wizard completed successfully",
              {{"install_path", directory}, {"service", service.value_or("(unmanaged)")}});
    return {.install_path = directory,
            .game_log = state.game_log,
            .port = params.port,
            .rcon_password = params.rcon_password,
            .server_cfg_path = state.server_cfg_path,
            .public_ip = params.public_ip.empty() ? std::nullopt : std::optional(params.public_ip),
            .service_name = service,
            .slug = slug,
            .rcon_ip = host::rcon_ip_for(host::net_ip_for(params.public_ip))};
}

}  // namespace qv::sync
