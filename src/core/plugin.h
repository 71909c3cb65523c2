#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"
#include "core/event.h"
#include "record/value.h"

namespace qv {

// A plugin's metadata. Only `name` and `requires_plugins` affect behaviour.
struct PluginInfo {
    std::string name;
    std::string description;
    std::vector<std::string> requires_plugins = {};
    std::vector<std::string> games = {};
    std::vector<std::string> storage_tables = {};
    std::vector<std::string> after_plugins = {};
};

// One feature of the bot. The registry calls a plugin from one thread at a time; slow work belongs
// on a thread of the plugin's own.
class Plugin {
public:
    virtual ~Plugin() = default;

    virtual const PluginInfo& info() const = 0;
    // `settings` is the object from the plugin's entry in the configuration file, or null. Missing
    // keys keep their defaults.
    virtual void on_load_config(const Json* settings) { (void)settings; }
    virtual void on_startup() {}
    // The context queues commands without waiting and lives only for this call. Background work
    // takes a copy; the components that it refers to outlive the plugin.
    virtual void on_event(const Event& event, const BotContext& bot) = 0;
    // The event keys it subscribes to; nothing means all events.
    virtual std::optional<std::vector<std::string_view>> subscribed_events() const = 0;
    // Called when the plugin is enabled again: it has missed what players did in between.
    virtual void forget_players() {}

    void on_enable() {
        if (!enabled_.exchange(true)) forget_players();
    }
    void on_disable() { enabled_ = false; }
    bool is_enabled() const { return enabled_; }

private:
    std::atomic<bool> enabled_ = true;
};

}  // namespace qv
