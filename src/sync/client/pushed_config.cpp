#include "sync/client/pushed_config.h"

#include <algorithm>
#include <cstdint>
#include <limits>

namespace qv::sync {
namespace {

// TOML has no null, and no integer above the signed 64-bit range.
Json json_to_toml(Json value) {
    if (value.is_null()) return "";
    if (value.is_number_unsigned() &&
        value.get<std::uint64_t>() > std::numeric_limits<std::int64_t>::max()) {
        return value.get<double>();
    }
    if (value.is_structured()) {
        for (Json& element : value) element = json_to_toml(std::move(element));
    }
    return value;
}

template <class T>
void set_if_present(Json& table, const char* key, const std::optional<T>& value) {
    if (value) table[key] = *value;
}

void apply_server(Json& server, const ServerConfigPayload& payload) {
    server["public_ip"] = payload.address;
    server["port"] = payload.port;
    server["rcon_password"] = payload.rcon_password;
    server["game_log"] = or_null(payload.game_log);
    server["server_cfg_path"] = or_null(payload.server_cfg_path);
    set_if_present(server, "rcon_ip", payload.rcon_ip);
    set_if_present(server, "rcon_port", payload.rcon_port);
    set_if_present(server, "delay", payload.delay);
}

void apply_bot(Json& quorvane, const BotSettingsPayload& bot) {
    set_if_present(quorvane, "bot_name", bot.bot_name);
    set_if_present(quorvane, "bot_prefix", bot.bot_prefix);
    set_if_present(quorvane, "log_level", bot.log_level);
}

void apply_plugin(Json& entry, const PluginConfigPayload& plugin) {
    entry["name"] = plugin.name;
    entry["enabled"] = plugin.enabled;
    if (plugin.settings.is_object()) entry["settings"] = json_to_toml(plugin.settings);
}

void replace_plugins(Json& entries, const std::vector<PluginConfigPayload>& plugins) {
    entries = Json::array();
    for (const auto& plugin : plugins) apply_plugin(entries.emplace_back(), plugin);
}

void merge_plugins(Json& entries, const std::vector<PluginConfigPayload>& plugins) {
    if (!entries.is_array()) entries = Json::array();
    for (const auto& plugin : plugins) {
        const auto entry = std::find_if(entries.begin(), entries.end(), [&](const Json& existing) {
            return text_at(existing, "name") == plugin.name;
        });
        apply_plugin(entry == entries.end() ? entries.emplace_back() : *entry, plugin);
    }
}

}  // namespace

bool is_configured(const ServerSection& server) {
    return !server.public_ip.empty() && server.public_ip != "0.0.0.0" && server.port != 0 &&
           !server.rcon_password.empty();
}

bool apply_pushed_config(const std::filesystem::path& config_path,
                         const ServerConfigPayload& payload) {
    const bool is_complete = !payload.rcon_password.empty();
    return rewrite_config(config_path, [&](Json& file) {
        if (is_complete) apply_server(file["server"], payload);
        if (payload.bot) apply_bot(file["quorvane"], *payload.bot);
        if (!payload.plugins) return;
        if (is_complete) {
            replace_plugins(file["plugins"], *payload.plugins);
        } else {
            merge_plugins(file["plugins"], *payload.plugins);
        }
    });
}

}  // namespace qv::sync
