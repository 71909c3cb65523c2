#include <mutex>

#include "base/build_id.h"
#include "base/file.h"
#include "base/home.h"
#include "base/log.h"
#include "base/text.h"
#include "config/toml_text.h"
#include "gamefiles/browse.h"
#include "gamefiles/config_checks.h"
#include "gamefiles/game_file.h"
#include "gamefiles/paths.h"
#include "model/accounts.h"
#include "web/changed_settings.h"
#include "web/passwords.h"
#include "web/route.h"
#include "web/store_reads.h"

// Setup without a token: apart from the status, only once all web accounts have been removed.
namespace qv::web {
namespace {

namespace fs = std::filesystem;

struct CompleteSetupRequest {
    std::string admin_username;
    std::string admin_password;
    std::optional<std::string> bot_name;
    std::optional<std::string> server_ip;
    std::optional<std::uint16_t> server_port;
    std::optional<std::string> rcon_password;
    std::optional<std::string> game_log;
    std::optional<std::string> server_cfg_path;

    QV_RECORD(CompleteSetupRequest,
              QV_FIELD(admin_username),
              QV_FIELD(admin_password).secret(),
              QV_FIELD(bot_name),
              QV_FIELD(server_ip),
              QV_FIELD(server_port),
              QV_FIELD(rcon_password).secret(),
              QV_FIELD(game_log),
              QV_FIELD(server_cfg_path));
};

// Tells the interface when a restart is complete.
const Time process_start = now();

struct SetupStatusResponse {
    std::optional<bool> needs_setup;  // nullopt when the database does not answer
    RunMode mode = RunMode::Standalone;
    std::string version;
    std::string build_hash;
    Time started_at = process_start;

    QV_RECORD(SetupStatusResponse,
              QV_FIELD(needs_setup),
              QV_FIELD(mode),
              QV_FIELD(version),
              QV_FIELD(build_hash),
              QV_FIELD(started_at));
};

// A store error must not open the routes: it answers 500.
void require_setup_needed(const Call& call) {
    if (!call.storage().get_admin_users().empty()) {
        throw Failure(403, "Setup has already been completed");
    }
}

RunMode configured_mode(const QuorvaneConfig& config) {
    if (config.client) return RunMode::Client;
    return config.master ? RunMode::Master : RunMode::Standalone;
}

// The given settings as a merge patch for the configuration file; null when there are none.
Json settings_patch(const CompleteSetupRequest& body) {
    Json patch;
    const auto add = [&](const char* table, const char* key, const auto& value) {
        if (value) patch[table][key] = *value;
    };
    add("quorvane", "bot_name", body.bot_name);
    add("server", "public_ip", body.server_ip);
    add("server", "port", body.server_port);
    add("server", "rcon_password", body.rcon_password);
    add("server", "game_log", body.game_log);
    add("server", "server_cfg_path", body.server_cfg_path);
    return patch;
}

void apply_patch(Json& file, const Json& patch) {
    const Json before = file;
    file.merge_patch(patch);
    trim_changed_settings(before, file);
}

void check_patch_applies(const AppState& app, const Json& patch) {
    or_fail(500, "Cannot update the configuration file: ", [&] {
        const Json before = parse_toml_document(read_file(app.config_path));
        Json after = before;
        apply_patch(after, patch);
        check_changed_settings(app, before, after);
    });
}

fs::path resolve_in_home(const fs::path& path, const fs::path& home, const char* if_outside) {
    fs::path resolved =
        or_fail(400, "Invalid path: ", [&] { return gamefiles::resolve_path(path); });
    if (!gamefiles::is_within(resolved, home)) throw Failure(403, if_outside);
    return resolved;
}

Response setup_status(const Call& call) {
    const auto needs_setup = or_empty(call, [](Storage& store) -> std::optional<bool> {
        return store.get_admin_users().empty();
    });
    return json(SetupStatusResponse{.needs_setup = needs_setup,
                                    .mode = configured_mode(call.app.config),
                                    .version = std::string(version()),
                                    .build_hash = std::string(build_hash())});
}

Response complete_setup(const Call& call) {
    const auto body = call.body<CompleteSetupRequest>();

    // Held from the check to the creation, so that only one caller becomes the first user.
    static std::mutex setup_mutex;
    const std::lock_guard lock(setup_mutex);
    require_setup_needed(call);
    AdminUser user;
    user.username = trim(body.admin_username);
    if (user.username.empty()) throw Failure(400, "Admin username is required");
    user.password_hash =
        hash_new_password(call, body.admin_password, {.hash_failed = "Failed to hash password"});
    user.role = "admin";

    // The account closes these routes, so the settings are checked before it is created.
    const Json patch = settings_patch(body);
    if (!patch.is_null()) check_patch_applies(call.app, patch);
    or_fail(500, "Failed to create admin user: ", [&] { call.storage().save_admin_user(user); });

    CommandResponse response{true, "Setup complete! You can now log in."};
    try {
        if (!patch.is_null()) {
            rewrite_config(call.app.config_path, [&](Json& file) { apply_patch(file, patch); });
        }
    } catch (const Error& error) {
        log::warn("Setup: failed to save the settings", {{"error", error.what()}});
        response.ok = false;
        response.message = fmt::format(
            "The account was created and you can now log in, but the settings were not saved: {}",
            error.what());
    }
    log::info(
        "First-run setup completed",
        {{"admin", body.admin_username}, {"mode", record::word(configured_mode(call.app.config))}});
    return json(response);
}

Response setup_browse(const Call& call) {
    const std::string requested = net::read_body_text(call.request, "path").value_or("");
    require_setup_needed(call);
    const fs::path home = require_home_dir();
    const fs::path path = requested.empty() ? home : fs::path(requested);
    if (!path.is_absolute()) throw Failure(400, "Path must be absolute");
    const fs::path directory =
        resolve_in_home(path, home, "Browsing is restricted to the home directory");
    if (std::error_code ignored; !is_directory(directory, ignored)) {
        throw Failure(400, "Path is not a directory");
    }

    auto entries = or_fail(400, "", [&] { return gamefiles::browse_directory(directory); });
    for (sync::DirEntry& entry : entries) {
        if (entry.is_dir) entry.size = 0;
    }
    const bool is_home = gamefiles::is_within(home, directory);
    return json({{"path", repair_utf8(directory.string())},
                 {"home", home.string()},
                 {"parent", is_home ? Json() : Json(repair_utf8(directory.parent_path().string()))},
                 {"entries", record::to_value(entries)}});
}

Response setup_scan_configs(const Call& call) {
    require_setup_needed(call);
    const auto scan = gamefiles::scan_config_files(require_home_dir());
    log::info("Setup: scanned for config files",
              {{"count", scan.files.size()}, {"dirs", scan.directories.size()}});
    return json(
        {{"files", record::to_value(scan.files)}, {"directories_searched", scan.directories}});
}

Response setup_analyze_cfg(const Call& call) {
    const auto requested = net::read_body_text(call.request, "path");
    require_setup_needed(call);
    if (!requested) throw Failure(400, "Missing 'path' field");
    if (!gamefiles::has_cfg_extension(*requested))
        throw Failure(400, "Only .cfg files can be read");
    const fs::path file = resolve_in_home(expand_home(*requested), require_home_dir(),
                                          "File must be within the home directory");

    const gamefiles::ServerCfg cfg = gamefiles::parse_server_cfg(
        or_fail(400, "Cannot read file: ", [&] { return gamefiles::read_game_file(file); }));
    log::info("Setup: analyzed config file",
              {{"path", *requested}, {"settings_count", cfg.settings.size()}});
    const Json settings = {{"rcon_password", cfg.rcon_password()},
                           {"port", or_null(cfg.net_port())},
                           {"game_log", or_null(cfg.game_log(file))},
                           {"hostname", or_null(cfg.value("sv_hostname"))},
                           {"gametype", or_null(cfg.value("g_gametype"))}};
    return json({{"settings", settings},
                 {"checks", record::to_value(gamefiles::run_config_checks(cfg))},
                 {"all_settings", record::to_value(cfg.settings)}});
}

}  // namespace

RouteTable setup_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/setup/status", Anyone, setup_status, "Whether setup is needed; mode and version"},
        {"POST", "/setup/complete", Anyone, complete_setup, "Create the first web account"},
        {"POST", "/setup/browse", Anyone, setup_browse,
         "List a directory below the home directory"},
        {"POST", "/setup/scan-configs", Anyone, setup_scan_configs,
         "Find game configuration files"},
        {"POST", "/setup/analyze-cfg", Anyone, setup_analyze_cfg, "Read and check a server.cfg"},
    };
    return routes;
}

}  // namespace qv::web
