#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "config/config.h"
#include "core/plugin.h"

namespace qv {

// The plugins of one bot, in registration order. Not thread-safe.
class PluginRegistry {
public:
    // Throws Error, without registering the plugin, when one that it requires is not registered
    // yet.
    void register_plugin(std::unique_ptr<Plugin> plugin);

    // Loads each plugin's settings and starts it. A disabled plugin is started too, but gets no
    // events. Errors in settings are logged; an error in on_startup() is thrown.
    void startup_all(const std::vector<PluginConfig>& entries);

    // Reloads each plugin's settings and enabled flag. May be called from an event handler.
    void load_settings(const std::vector<PluginConfig>& entries);

    // Passes the event to each enabled subscriber in turn, each with its own command batch. A
    // plugin's error is logged and the next plugin runs. Only the login plugin sees typed
    // passwords, and only the chat logger sees the commands of a banned player.
    void dispatch(const Event& event, const BotContext& bot);

private:
    bool has(std::string_view name) const;

    std::vector<std::unique_ptr<Plugin>> plugins_;
};

}  // namespace qv
