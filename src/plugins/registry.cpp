#include "plugins/registry.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "core/typed_passwords.h"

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

void switch_as(Plugin& plugin, const PluginConfig* entry) {
    if (!entry || entry->enabled) {
        plugin.on_enable();
    } else {
        plugin.on_disable();
    }
}

bool wants(const Plugin& plugin, std::string_view key) {
    const auto keys = plugin.subscribed_events();
    return !keys || (!key.empty() && std::ranges::find(*keys, key) != keys->end());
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
        switch_as(*plugin, entry);
    }
}

void PluginRegistry::load_settings(const std::vector<PluginConfig>& entries) {
    for (const auto& plugin : plugins_) {
        const PluginConfig* entry = entry_of(*plugin, entries);
        load(*plugin, entry);
        switch_as(*plugin, entry);
    }
}

void PluginRegistry::dispatch(const Event& event, const BotContext& bot) {
    const std::string_view key = bot.event_registry.get_key(event.event_type);
    const std::optional<Event> masked = with_masked_password(event);
    for (const auto& plugin : plugins_) {
        if (!plugin->is_enabled() || !wants(*plugin, key)) continue;
        const std::string& name = plugin->info().name;
        try {
            plugin->on_event(masked && name != "login" ? *masked : event, bot);
        } catch (const std::exception& error) {
            log::warn("Error handling event", {{"plugin", name}, {"error", error.what()}});
        }
    }
}

}  // namespace qv
