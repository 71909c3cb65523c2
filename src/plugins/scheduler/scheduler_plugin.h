#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct SchedulerSettings {
    std::vector<Json> tasks;

    static auto table() {
        return std::tuple(setting(
            "tasks", &SchedulerSettings::tasks, "Tasks",
            "Each task has an event (e.g. EVT_GAME_ROUND_START), an action type (\"rcon\" runs a "
            "server command, \"say\" sends a chat message) and the command or text"));
    }
};

// Sends configured console commands or chat messages when given events occur.
class SchedulerPlugin : public PluginWith<SchedulerSettings> {
public:
    SchedulerPlugin();
    void on_startup() override;
    std::optional<std::vector<std::string_view>> subscribed_events() const override;
    void on_event(const Event& event, const BotContext& bot) override;

private:
    struct Task {
        std::string trigger;  // an event key
        std::string action;
        bool is_command = false;  // otherwise a chat message
    };

    void settings_loaded() override;

    std::vector<Task> tasks_;
};

}  // namespace qv
