#include "plugins/registry.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "core/typed_passwords.h"
#include "model/level.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

const PluginConfig* entry_of(const Plugin& plugin, const std::vector<PluginConfig>& entries) {
    const auto entry = std::ranges::find(entries, plugin.info().name, &PluginConfig::name);
    return entry == entries.end() ? nullptr : &*entry;
}

void load(Plugin& plugin, const PluginConfig* entry) {
    const Json* settings = entry && entry->settings ? &*entry->settings : nullptr;
    try {
        plugin.on_load_config(settings);
    } catch (const std::exception& error) {
        log::warn("Failed to load config",
                  {{"plugin", plugin.info().name}, {"error", error.what()}});
    }
}

void apply_enabled(Plugin& plugin, const PluginConfig* entry) {
    if (!entry || entry->enabled) {
        plugin.on_enable();
    } else {
        plugin.on_disable();
    }
}

bool is_subscribed(const Plugin& plugin, std::string_view key) {
    const auto keys = plugin.subscribed_events();
    return !keys || (!key.empty() && std::ranges::find(*keys, key) != keys->end());
}

// The player who typed the event's chat command; nothing for any other event.
std::optional<Client> command_author(const Event& event, const BotContext& bot) {
    const EventRegistry& events = bot.event_registry;
    const bool is_chat =
        events.is(event, "EVT_CLIENT_SAY") || events.is(event, "EVT_CLIENT_TEAM_SAY");
    if (!is_chat || !event.text() || trim(*event.text()).find_first_of("!@&") != 0) {
        return std::nullopt;
    }
    return player_in(bot, event.client_id);
}

}  // namespace

bool PluginRegistry::has(std::string_view name) const {
    return std::ranges::any_of(plugins_,
                               [&](const auto& plugin) { return plugin->info().name == name; });
}

void PluginRegistry::register_plugin(std::unique_ptr<Plugin> plugin) {
    const PluginInfo& info = plugin->info();
    for (const std::string& required : info.requires_plugins) {
        if (!has(required)) {
            throw Error("Plugin '{}' requires '{}' which is not loaded", info.name, required);
        }
    }
    log::info("Registered plugin", {{"plugin", info.name}});
    plugins_.push_back(std::move(plugin));
}

void PluginRegistry::startup_all(const std::vector<PluginConfig>& entries) {
    for (const auto& plugin : plugins_) {
        const PluginConfig* entry = entry_of(*plugin, entries);
        load(*plugin, entry);
        plugin->on_startup();
        log::info("Started", {{"plugin", plugin->info().name}});
        apply_enabled(*plugin, entry);
    }
}

void PluginRegistry::load_settings(const std::vector<PluginConfig>& entries) {
    for (const auto& plugin : plugins_) {
        const PluginConfig* entry = entry_of(*plugin, entries);
        load(*plugin, entry);
        apply_enabled(*plugin, entry);
    }
}

void PluginRegistry::dispatch(const Event& event, const BotContext& bot) {
    const std::string_view key = bot.event_registry.get_key(event.event_type);
    const std::optional<Event> masked = with_masked_password(event);
    const std::optional<Client> author = command_author(event, bot);
    const bool is_ignored = author && author->banned;
    const bool is_from_admin = author && author->level() >= level::moderator;
    const Priority priority = is_from_admin ? Priority::interactive : Priority::announcement;

    for (const auto& plugin : plugins_) {
        if (!plugin->is_enabled() || !is_subscribed(*plugin, key)) continue;
        const std::string& name = plugin->info().name;
        if (is_ignored && name != "chatlogger") continue;
        try {
            plugin->on_event(masked && name != "login" ? *masked : event, bot.queued(priority));
        } catch (const std::exception& error) {
            log::warn("Error handling event", {{"plugin", name}, {"error", error.what()}});
        }
    }
}

}  // namespace qv
