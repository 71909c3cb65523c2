#include "hub/client_manager.h"

#include "base/directory.h"
#include "base/error_prefix.h"
#include "base/file.h"
#include "base/log.h"
#include "gamefiles/paths.h"
#include "host/drop_in_text.h"
#include "host/install_or_restore.h"
#include "host/validation.h"
#include "net/certificates.h"
#include "record/log_text.h"

namespace qv::hub {
namespace {

namespace fs = std::filesystem;

// "qv-client" for "qv-client@.service", "qv-client@" and "qv-client".
std::string unit_base(std::string_view unit_template) {
    for (const std::string_view suffix : {".service", "@"}) {
        if (unit_template.ends_with(suffix)) unit_template.remove_suffix(suffix.size());
    }
    return std::string(unit_template);
}

// In the directory of a bot that was uninstalled while its data was kept.
constexpr std::string_view uninstalled_marker = ".qv-uninstalled";

void write_certificate(const fs::path& path, std::string_view text) {
    with_error_prefix(path.native(), [&] { replace_file(path, text); });
}

void write_secret(const fs::path& path, std::string_view text) {
    with_error_prefix(path.native(), [&] { replace_private_file(path, text); });
}

Step keep_directory_step(const fs::path& directory) {
    const fs::path marker = directory / uninstalled_marker;
    try {
        if (path_exists(directory)) replace_file(marker, "");
        return {"remove_client_dir", true, "skipped (remove_data=false)"};
    } catch (const Error& error) {
        return {"remove_client_dir", false,
                fmt::format("Writing {} failed: {}", marker.string(), error.what())};
    }
}

Step disable_unit_step(const std::string& unit) {
    try {
        host::systemctl_now("disable", unit);
        return {"disable_unit", true, "Disabled + stopped " + unit};
    } catch (const Error& error) {
        log::warn("systemctl disable --now failed", {{"error", error.what()}, {"unit", unit}});
        return {"disable_unit", false,
                fmt::format("systemctl disable --now {} failed: {}", unit, error.what())};
    }
}

}  // namespace

ClientManager::ClientManager(const HubSection& settings, fs::path unit_dir)
    : root_(fs::weakly_canonical(fs::absolute(settings.clients_root))),
      unit_base_(unit_base(settings.systemd_unit_template)),
      unit_dir_(std::move(unit_dir)) {
    host::validate_unit_name(unit_name("instance"));
}

fs::path ClientManager::client_dir(std::string_view slug) const {
    host::validate_slug(slug);
    return root_ / slug;
}

std::string ClientManager::unit_name(std::string_view slug) const {
    return host::instance_unit(unit_base_, slug);
}

host::DropIn ClientManager::drop_in(std::string_view slug) const {
    return {unit_dir_, unit_name(slug), "install.conf"};
}

std::vector<std::string> ClientManager::list_directory_slugs() const {
    std::vector<std::string> names = subdirectory_names(root_);
    std::erase_if(names, [](const std::string& name) { return !host::is_valid_slug(name); });
    return names;
}

std::vector<std::string> ClientManager::list_installed_slugs() const {
    std::vector<std::string> slugs = list_directory_slugs();
    std::erase_if(slugs, [&](const std::string& slug) {
        return path_exists(client_dir(slug) / uninstalled_marker);
    });
    return slugs;
}

std::vector<std::string> ClientManager::list_slugs_to_run() const {
    std::vector<std::string> slugs = list_installed_slugs();
    std::erase_if(slugs, [&](const std::string& slug) {
        const fs::path directory = client_dir(slug);
        try {
            const auto client = QuorvaneConfig::from_file(directory / "qv.toml").client;
            return client && gamefiles::is_within(client->tls_cert, root_) &&
                   !gamefiles::is_within(client->tls_cert, directory);
        } catch (const Error&) {
            return false;
        }
    });
    return slugs;
}

std::vector<sync::HubClientStatus> ClientManager::list_client_statuses() const {
    std::vector<sync::HubClientStatus> statuses;
    for (const std::string& slug : list_installed_slugs()) {
        statuses.push_back({.slug = slug,
                            .systemd_state = host::active_state(unit_name(slug)),
                            .cert_fingerprint = cert_fingerprint(slug)});
    }
    return statuses;
}

std::optional<std::string> ClientManager::server_name(std::string_view slug) const {
    const fs::path path = client_dir(slug) / "qv.toml";
    try {
        const auto client = QuorvaneConfig::from_file(path).client;
        return client ? std::optional(client->server_name) : std::nullopt;
    } catch (const Error&) {
        return std::nullopt;
    }
}

bool ClientManager::names_file_in(std::string_view slug, const fs::path& directory) const {
    const fs::path path = client_dir(slug) / "qv.toml";
    try {
        const ServerSection server = QuorvaneConfig::from_file(path).server;
        return gamefiles::is_within(server.game_log.value_or(""), directory) ||
               gamefiles::is_within(server.server_cfg_path.value_or(""), directory);
    } catch (const Error&) {
        return path_exists(path);
    }
}

std::optional<std::string> ClientManager::cert_fingerprint(std::string_view slug) const {
    const fs::path path = client_dir(slug) / "certs/client.crt";
    try {
        return net::cert_fingerprint(path);
    } catch (const Error&) {
        return std::nullopt;
    }
}

void ClientManager::install(const std::string& slug, std::string_view config_text,
                            const sync::MintClientCertResponse& identity) const {
    const std::string unit = unit_name(slug);
    const fs::path directory = client_dir(slug);
    const fs::path certs = directory / "certs";
    const std::vector<fs::path> files = {directory / "qv.toml", certs / "ca.crt",
                                         certs / "client.crt", certs / "client.key",
                                         directory / uninstalled_marker};
    const auto write_files = [&] {
        with_error_prefix(certs.native(), [&] { create_directory_tree(certs); });
        write_secret(directory / "qv.toml", config_text);  // gets the RCON password later
        write_certificate(certs / "ca.crt", identity.ca_cert);
        write_certificate(certs / "client.crt", identity.client_cert);
        write_secret(certs / "client.key", identity.client_key);
        fs::remove(directory / uninstalled_marker);
    };
    host::install_or_restore(unit, drop_in(slug), files, write_files, [&] {
        update_drop_in(slug);
        host::daemon_reload();
        // A running bot still uses the certificate that has just been replaced.
        host::systemctl("restart", unit);
        // Last, because the sudoers rules allow no `disable` without `--now` to undo it.
        host::systemctl_now("enable", unit);
    });
    log::info("Client installed and started", {{"slug", slug}});
}

bool ClientManager::update_drop_in(std::string_view slug) const {
    const host::DropIn file = drop_in(slug);
    const std::string text = host::render_client_drop_in(client_dir(slug));
    if (file.read() == text) return false;
    file.create_directory();
    file.write(text);
    return true;
}

Steps ClientManager::uninstall(const std::string& slug, bool remove_data) const {
    const fs::path directory = client_dir(slug);
    log::info("uninstall_client starting", {{"slug", slug}, {"remove_data", remove_data}});
    Steps steps;
    steps.push_back(disable_unit_step(unit_name(slug)));
    steps.push_back(remove_drop_in_step("remove_dropin", drop_in(slug),
                                        "Failed to remove drop-in dir via sudo"));
    steps.push_back(daemon_reload_step());
    if (remove_data) {
        steps.push_back(
            remove_directory_step("remove_client_dir", directory, "Failed to remove client dir"));
    } else {
        steps.push_back(keep_directory_step(directory));
    }

    if (all_ok(steps)) {
        log::info("uninstall_client completed cleanly", {{"slug", slug}});
    } else {
        log::warn("uninstall_client finished with failures",
                  {{"slug", slug}, {"steps", record::log_text(steps)}});
    }
    return steps;
}

void ClientManager::refresh_drop_ins() const {
    int count = 0;
    for (const std::string& slug : list_slugs_to_run()) {
        try {
            if (!update_drop_in(slug)) continue;
            ++count;
            log::info("Updated systemd drop-in for managed client", {{"slug", slug}});
        } catch (const Error& error) {
            log::warn("Could not refresh systemd drop-in",
                      {{"error", error.what()}, {"slug", slug}});
        }
    }
    if (count == 0) return;
    try {
        host::daemon_reload();
        log::info("Refreshed managed-client drop-ins", {{"count", count}});
    } catch (const Error& error) {
        log::warn("systemctl daemon-reload failed after drop-in refresh",
                  {{"error", error.what()}});
    }
}

void ClientManager::restart_all() const {
    const std::vector<std::string> slugs = list_slugs_to_run();
    if (slugs.empty()) {
        log::info("Hub update: no managed sub-clients found — nothing to restart");
        return;
    }
    log::info("Hub update: restarting managed sub-clients", {{"count", slugs.size()}});
    for (const std::string& slug : slugs) {
        const std::string unit = unit_name(slug);
        try {
            host::systemctl("restart", unit);
            log::info("Sub-client restarted after hub update", {{"unit", unit}});
        } catch (const Error& error) {
            log::warn("Sub-client restart failed (continuing)",
                      {{"unit", unit}, {"error", error.what()}});
        }
    }
}

}  // namespace qv::hub
