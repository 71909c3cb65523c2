#include "hub/install_actions.h"

#include <functional>

#include "base/directory.h"
#include "base/error.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "host/game_units.h"
#include "host/install_layout.h"
#include "host/install_or_restore.h"
#include "host/install_state.h"
#include "host/public_address.h"
#include "host/validation.h"
#include "hub/client_config.h"
#include "record/json.h"

namespace qv::hub {
namespace {

namespace fs = std::filesystem;
using sync::GameServerWizardParams;
using sync::hub_action::InstallClient;

// A valid slug is used as it is, so that repeating an installation updates it.
std::string choose_slug(const std::string& requested,
                        const std::function<bool(const std::string&)>& is_taken) {
    const std::string base = host::normalize_slug(requested);
    if (base == requested) return base;
    std::string slug = base;
    for (int number = 2; is_taken(slug); ++number) {
        const std::string suffix = fmt::format("-{}", number);
        slug = base.substr(0, host::max_slug_length - suffix.size()) + suffix;
    }
    return slug;
}

bool has_other_game_server(const std::string& slug, const GameServerWizardParams* wanted,
                           const ActionContext& context) {
    const auto hostname = context.games.hostname(slug);
    return hostname && (!wanted || *hostname != one_line(wanted->hostname));
}

std::string choose_client_slug(const InstallClient& action, const ActionContext& context) {
    const std::string chosen = choose_slug(action.slug, [&](const std::string& slug) {
        if (path_exists(context.clients.client_dir(slug))) {
            return context.clients.server_name(slug) != action.server_name;
        }
        return has_other_game_server(slug, action.game_server ? &*action.game_server : nullptr,
                                     context);
    });
    if (chosen != action.slug) {
        log::info("Hub auto-normalized client slug to a systemd-safe form", {{"slug", chosen}});
        context.report_progress(
            0, "slug_normalize",
            fmt::format("Slug auto-renamed to '{}' (filesystem/systemd-safe)", chosen), 2);
    }
    return chosen;
}

std::string random_password() {
    return fmt::format("{:06x}", random_below(1 << 24));
}

std::uint16_t choose_port(const std::string& slug, std::uint16_t requested,
                          const ActionContext& context) {
    const auto port = context.games.ports_for(slug).pick(requested);
    if (!port) {
        throw Error("No free UDP port available near {} or in {}..={} on this hub host", requested,
                    host::first_game_port, host::last_game_port);
    }
    std::string message = fmt::format("UDP port {} is available", requested);
    if (port != requested) {
        log::warn("Requested UDP port is in use; auto-selecting next free port",
                  {{"slug", slug}, {"requested", requested}, {"selected", *port}});
        message =
            fmt::format("UDP port {} is in use; auto-selected free port {}", requested, *port);
    }
    context.report_progress(0, "port_select", message, 5);
    return *port;
}

// Fills in the open settings. `public_ip` is empty afterwards if it is unknown.
GameServerWizardParams prepare_game(const std::string& slug, GameServerWizardParams params,
                                    const ActionContext& context) {
    if (trim(params.rcon_password).empty()) {
        params.rcon_password = random_password();
        log::info("Hub auto-generated RCON password for new game server", {{"slug", slug}});
    }
    // Checked now so that the master gets no record of a server that cannot be installed.
    context.games.validate(slug, params);

    const auto found =
        host::find_public_address(params.public_ip, context.environment.ip_echo_services,
                                  host::is_public_address, context.stop);
    if (found && found->service) {
        log::info("Detected hub public IP", {{"url", *found->service}, {"ip", found->address}});
    }
    params.public_ip = found ? found->address : "";
    params.port = choose_port(slug, params.port, context);
    return params;
}

sync::MintClientCertRequest mint_request(const std::string& slug, const std::string& server_name,
                                         const std::optional<GameServerWizardParams>& game,
                                         const ActionContext& context) {
    sync::MintClientCertRequest request{context.hub_id, slug, server_name, ""};
    if (game) {
        const fs::path directory = canonical_or_unchanged(context.games.install_path(slug));
        request.address = game->public_ip;
        request.port = game->port;
        request.rcon_password = game->rcon_password;
        request.game_log = host::game_log_path(directory);
        request.server_cfg_path = host::server_cfg_path(directory);
        request.rcon_ip = host::rcon_ip_for(host::net_ip_for(game->public_ip));
    }
    return request;
}

sync::MintClientCertResponse mint(const sync::MintClientCertRequest& request,
                                  const ActionContext& context) {
    try {
        const net::HttpResponse response =
            context.master.post("hub/mint-client-cert", record::to_json(request), context.stop);
        if (!response.ok()) {
            throw Error("mint-client-cert returned {}: {}", response.status_text(), response.body);
        }
        return record::from_json<sync::MintClientCertResponse>(response.body);
    } catch (const net::HttpError& error) {
        throw Error("mint-client-cert request: {}", error.what());
    } catch (const record::ReadError& error) {
        throw Error("parse mint-client-cert response: {}", error.what());
    }
}

void write_install_state(const fs::path& client_dir, const sync::UrtInstallState& state) {
    const std::string path = host::install_state_path(client_dir);
    try {
        host::write_install_state(path, state);
        log::info("Wrote sub-client install-state marker", {{"slug", state.slug}, {"path", path}});
    } catch (const Error& error) {
        log::warn("Failed to write urt-install.json for hub-managed client",
                  {{"error", error.what()}, {"path", path}});
    }
}

// The bot comes last, so that it does not use its new record before its game server is ready.
sync::MintClientCertResponse install_services(const std::string& slug,
                                              const std::string& server_name,
                                              const std::optional<GameServerWizardParams>& game,
                                              const ActionContext& context) {
    context.report_progress(1, "mint_cert",
                            fmt::format("Requesting client certificate for '{}'", slug), 10);
    auto identity = mint(mint_request(slug, server_name, game, context), context);
    if (game) {
        context.report_progress(2, "install_game_server",
                                "Installing Urban Terror game server files", 40);
        if (const auto earlier_cfg = context.games.configure(slug, *game)) {
            context.report_progress(2, "keep_server_cfg",
                                    "The earlier server.cfg is now " + earlier_cfg->string(), 60);
        }
    }
    context.report_progress(3, "install_client",
                            "Writing client config, certificates and systemd unit", 70);
    context.clients.install(
        slug,
        render_client_toml({slug, server_name, identity.master_sync_url, context.update_settings,
                            context.clients.client_dir(slug)}),
        identity);
    if (game) {
        record_game_server(slug, game->port, game->register_systemd, context.clients,
                           context.games);
    }
    add_missing_install_states(context.clients, context.games);
    return identity;
}

}  // namespace

void record_game_server(const std::string& slug, std::uint16_t port, bool is_service,
                        const ClientManager& clients, const GameServerManager& games) {
    const fs::path client_dir = clients.client_dir(slug);
    if (!path_exists(client_dir)) return;
    const auto known = host::read_install_state(host::install_state_path(client_dir));
    if (known && known->configured && known->slug != slug) return;  // by an earlier version's bot
    write_install_state(client_dir,
                        host::configured_install_state(
                            slug, canonical_or_unchanged(games.install_path(slug)), port,
                            is_service ? std::optional(host::game_unit(slug)) : std::nullopt));
}

void add_missing_install_states(const ClientManager& clients, const GameServerManager& games) {
    for (const std::string& slug : clients.list_installed_slugs()) {
        const fs::path client_dir = clients.client_dir(slug);
        if (host::read_install_state(host::install_state_path(client_dir))) continue;
        if (const auto port = games.service_port(slug)) {
            record_game_server(slug, *port, /*is_service=*/true, clients, games);
        } else {
            write_install_state(client_dir,
                                {.slug = slug, .install_path = games.install_path(slug)});
        }
    }
}

ActionResult run(const InstallClient& action, const ActionContext& context) {
    const std::string slug = choose_client_slug(action, context);
    const std::string directory = context.clients.client_dir(slug);
    host::validate_unit_path(directory);
    std::optional<GameServerWizardParams> game;
    if (action.game_server) game = prepare_game(slug, *action.game_server, context);

    const std::string game_directory = context.games.install_path(slug);
    sync::MintClientCertResponse identity;
    const auto download = [&] {
        if (!game) return;
        context.report_progress(0, "download_game", "Getting the Urban Terror files", 5);
        context.games.download(slug, game->force_download, context.stop);
    };
    host::install_game_or_restore(
        context.environment.unit_dir, slug, game_directory, download,
        [&] { identity = install_services(slug, action.server_name, game, context); });

    Json data = {{"slug", slug},
                 {"slug_renamed", slug != action.slug},
                 {"server_id", identity.server_id},
                 {"client_dir", directory}};
    if (game) data["game_server_path"] = game_directory;
    context.report_progress(4, "done", fmt::format("Client '{}' installed", slug), 100);
    return {fmt::format("Client '{}' installed (server_id={}, dir={})", slug, identity.server_id,
                        directory),
            std::move(data)};
}

ActionResult run(const sync::hub_action::InstallGameServer& action, const ActionContext& context) {
    const std::string slug = choose_slug(action.slug, [&](const std::string& candidate) {
        return has_other_game_server(candidate, &action.params, context);
    });
    if (slug != action.slug) {
        log::info("Hub auto-normalized game-server slug to a systemd-safe form", {{"slug", slug}});
    }
    context.games.validate(slug, action.params);
    const std::string directory = context.games.install_path(slug);
    host::install_game_or_restore(
        context.environment.unit_dir, slug, directory,
        [&] { context.games.download(slug, action.params.force_download, context.stop); },
        [&] { context.games.configure(slug, action.params); });
    record_game_server(slug, action.params.port, action.params.register_systemd, context.clients,
                       context.games);
    return {
        "Game server installed at " + directory,
        Json{{"slug", slug}, {"install_path", directory}, {"slug_renamed", slug != action.slug}}};
}

}  // namespace qv::hub
