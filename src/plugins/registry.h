#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "config/config.h"
#include "core/plugin.h"

namespace qv {

// The plugins of one bot, in the order in which they were registered. One thread uses it.
class PluginRegistry {
public:
    // Throws Error, and leaves the plugin out, when one that it requires is not registered yet.
    void register_plugin(std::unique_ptr<Plugin> plugin);

    // Gives each plugin its settings and starts it; one whose entry is switched off is started too,
    // but gets no events. Settings that cannot be read are logged; a plugin that cannot start ends
    // this with its error.
    void startup_all(const std::vector<PluginConfig>& entries);

    // Gives each plugin the settings and the switch of its entry, between start-up and any event or
    // from within the handling of one.
    void load_settings(const std::vector<PluginConfig>& entries);

    // Hands the event to each plugin that is switched on and wants it, one after another. A
    // plugin's error is logged and the next plugin runs. Only the login plugin sees what was typed
    // after a password command.
    void dispatch(const Event& event, const BotContext& bot);

private:
    bool has(std::string_view name) const;

    std::vector<std::unique_ptr<Plugin>> plugins_;
};

}  // namespace qv
