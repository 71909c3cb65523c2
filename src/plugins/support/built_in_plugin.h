#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/plugin.h"
#include "plugins/catalog.h"
#include "plugins/support/settings.h"

namespace qv {

// A plugin that appears in the catalog.
class BuiltInPlugin : public Plugin {
public:
    virtual PluginCatalogEntry catalog_entry() const = 0;
};

// The base class of the built-in plugins. A plugin gives its metadata and event handlers in its
// constructor:
//
//     AdvPlugin::AdvPlugin() : PluginWith("Advertisements", {.name = "adv", …}) {
//         on({"EVT_GAME_ROUND_START"}, &AdvPlugin::say_next);
//     }
//
// The keys given to on() are the plugin's subscriptions; a misspelt key does not compile. Settings
// change only between events.
template <class Settings>
class PluginWith : public BuiltInPlugin {
public:
    const PluginInfo& info() const final { return info_; }

    void on_load_config(const Json* values) final {
        settings_ = settings::read<Settings>(values);
        settings_loaded();
    }

    std::optional<std::vector<std::string_view>> subscribed_events() const override {
        std::vector<std::string_view> keys;
        for (const auto& [key, handler] : handlers_) keys.push_back(key);
        return keys;
    }

    void on_event(const Event& event, const BotContext& bot) override {
        const std::string_view event_key = bot.event_registry.get_key(event.event_type);
        for (const auto& [key, handler] : handlers_) {
            if (key == event_key) handler(event, bot);
        }
    }

    PluginCatalogEntry catalog_entry() const final {
        return {info_.name, label_, info_.description, settings::schema<Settings>()};
    }

protected:
    using Handler = std::function<void(const Event&, const BotContext&)>;

    // The label is the plugin's display name.
    PluginWith(std::string label, PluginInfo info)
        : label_(std::move(label)), info_(std::move(info)) {}

    void on(std::initializer_list<EventKey> keys, const Handler& handler) {
        for (const EventKey key : keys) handlers_.emplace_back(key.text(), handler);
    }
    template <class Self>
    void on(std::initializer_list<EventKey> keys,
            void (Self::*handler)(const Event&, const BotContext&)) {
        on(keys, [self = static_cast<Self*>(this), handler](
                     const Event& event, const BotContext& bot) { (self->*handler)(event, bot); });
    }

    // Called after the settings are loaded, to rebuild what is derived from them.
    virtual void settings_loaded() {}
    const Settings& settings() const { return settings_; }

private:
    std::string label_;
    PluginInfo info_;
    Settings settings_;
    std::vector<std::pair<std::string_view, Handler>> handlers_;
};

}  // namespace qv
