#include <algorithm>
#include <array>
#include <limits>

#include "base/log.h"
#include "base/text.h"
#include "config/rewrite_error.h"
#include "rcon/variables.h"
#include "storage/dsn.h"
#include "web/changed_settings.h"
#include "web/route.h"

namespace qv::web {
namespace {

// Tables whose keys are merged into the file. The list of plugins is replaced as a whole, and the
// other tables cannot be edited here.
constexpr std::array editable_tables{"quorvane", "server", "web", "update", "map_repo"};

// As "table.key". The password inside "quorvane.database" is masked separately.
constexpr auto secrets = std::to_array<std::string_view>(
    {"server.rcon_password", "web.jwt_secret", "web.admin_password", "master.quick_connect_token"});

bool is_secret(std::string_view table, std::string_view key) {
    return std::ranges::count(secrets, fmt::format("{}.{}", table, key)) > 0;
}

// The value in a form that TOML can hold: without nulls, and with a float in place of an integer
// beyond 63 bits.
std::optional<Json> json_to_toml(const Json& value) {
    if (value.is_null()) return std::nullopt;
    if (value.is_number_unsigned() &&
        value.get<std::uint64_t>() > std::numeric_limits<std::int64_t>::max()) {
        return Json(value.get<double>());
    }
    if (value.is_primitive()) return std::make_optional(value);

    Json result(value.type());
    for (const auto& [key, member] : value.items()) {
        auto converted = json_to_toml(member);
        if (!converted) continue;
        if (value.is_array()) {
            result.push_back(*std::move(converted));
        } else {
            result[key] = *std::move(converted);
        }
    }
    return std::make_optional(std::move(result));
}

// Replaces a masked password in the new connection string with the stored one.
void unmask_database(Json& changes, const Json& file, const QuorvaneConfig& running) {
    const auto database = [](const Json& root) {
        return text_at(root.value("quorvane", Json()), "database").value_or("");
    };
    const std::string sent = database(changes);
    if (dsn_password(sent) != hidden) return;

    const std::string stored = database(file);
    auto password = dsn_password(stored);
    if (!password) password = dsn_password(running.quorvane.database);
    if (password) changes["quorvane"]["database"] = replace_dsn_password(sent, *password);
}

// A request cannot remove a key, and the bot would keep trying to open an empty path.
void remove_cleared_game_log(Json& changes) {
    const auto path = text_at(changes.value("server", Json()), "game_log");
    if (path && trim(*path).empty()) changes["server"]["game_log"] = nullptr;
}

// Removes an RCON address or port that repeats the server's own and would not follow a change.
void remove_copy(Json& file, const char* rcon_key, const char* key) {
    const auto server = file.find("server");
    if (server == file.end() || !server->is_object()) return;
    if (server->value(rcon_key, Json()) == server->value(key, Json())) server->erase(rcon_key);
}

void merge(Json& file, const Json& changes) {
    for (const char* name : editable_tables) {
        const Json values = changes.value(name, Json());
        if (!values.is_object()) continue;
        Json& table = *file.emplace(name, Json::object()).first;
        if (!table.is_object()) continue;
        for (const auto& [key, value] : values.items()) {
            if (!is_secret(name, key) || text_at(values, key) != hidden) table[key] = value;
        }
    }
    if (Json plugins = changes.value("plugins", Json()); plugins.is_array()) {
        file["plugins"] = std::move(plugins);
    }
}

Failure to_failure(const RewriteError& error) {
    using enum RewriteError::Step;
    if (error.step == Read) return {500, "Cannot read config: {}", error.what()};
    if (error.step == Parse) return {500, "Cannot parse config: {}", error.what()};
    if (error.step == Validate) return InvalidSetting(error.what());
    return {500, "Cannot write config: {}", error.what()};
}

// An empty secret stays empty, so that the form shows that it is not set.
Json with_secrets_masked(const QuorvaneConfig& config) {
    Json masked = record::to_value(config);
    for (const auto& [name, table] : masked.items()) {
        if (!table.is_object()) continue;
        for (const auto& [key, value] : table.items()) {
            if (is_secret(name, key) && !text_at(table, key).value_or("").empty()) value = hidden;
        }
    }
    const std::string& database = config.quorvane.database;
    if (!dsn_password(database).value_or("").empty()) {
        masked["quorvane"]["database"] = replace_dsn_password(database, hidden);
    }
    return masked;
}

// Ignores the tables that cannot be edited here: a master rewrites its own while it runs.
bool editable_parts_differ(const Json& a, const Json& b) {
    const auto differs = [&](const char* name) { return a.at(name) != b.at(name); };
    return std::ranges::any_of(editable_tables, differs) || differs("plugins");
}

// "config" holds the values that the process started with and "saved" those in the file, which are
// the ones to edit: a plugin list based on "config" would undo every save since the start.
Response get_config(const Call& call) {
    Json body{{"config", with_secrets_masked(call.app.config)},
              {"saved", nullptr},
              {"restart_needed", false}};
    try {
        const auto saved = QuorvaneConfig::from_file(call.app.config_path);
        body["saved"] = with_secrets_masked(saved);
        body["restart_needed"] =
            editable_parts_differ(record::to_value(saved), record::to_value(call.app.config));
    } catch (const std::exception& error) {
        log::warn("The configuration file cannot be loaded", {{"error", error.what()}});
    }
    return json(body);
}

Response update_config(const Call& call) {
    const Json body = call.body<Json>();
    Json changes = body.is_object() ? *json_to_toml(body) : Json::object();
    remove_cleared_game_log(changes);
    try {
        rewrite_config(call.app.config_path, [&](Json& file) {
            remove_copy(file, "rcon_port", "port");  // earlier versions stored one
            const Json before = file;
            unmask_database(changes, file, call.app.config);
            merge(file, changes);
            trim_changed_settings(before, file);
            check_changed_settings(call.app, before, file);
            // A request has the server's own values for a cleared RCON address and port.
            remove_copy(file, "rcon_port", "port");
            if (changes.value("server", Json()).contains("rcon_ip")) {
                remove_copy(file, "rcon_ip", "public_ip");
            }
        });
    } catch (const RewriteError& error) {
        throw to_failure(error);
    }
    call.audit("config_update", "Configuration updated via web UI");
    return json({{"message", "Configuration saved. Some changes may require a restart."},
                 {"status", "ok"}});
}

}  // namespace

RouteTable config_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/config", AdminOnly, get_config,
         "The running and the saved configuration, with secrets masked"},
        {"PUT", "/config", AdminOnly, update_config, "Merge settings into the configuration file"},
    };
    return routes;
}

}  // namespace qv::web
