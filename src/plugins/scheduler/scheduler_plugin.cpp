#include "plugins/scheduler/scheduler_plugin.h"

#include <algorithm>

#include "base/log.h"
#include "rcon/variables.h"

namespace qv {

SchedulerPlugin::SchedulerPlugin()
    : PluginWith("Scheduler",
                 {.name = "scheduler",
                  .description = "Runs commands on game events (round start/end, map change)"}) {}

void SchedulerPlugin::settings_loaded() {
    tasks_.clear();
    for (const Json& task : settings().tasks) {
        if (!task.is_object()) continue;
        tasks_.push_back({text_at(task, "event_trigger").value_or(""),
                          text_at(task, "action_value").value_or(""),
                          text_at(task, "action_type") == "rcon"});
    }
}

void SchedulerPlugin::on_startup() {
    log::info("Scheduler plugin started", {{"tasks", tasks_.size()}});
}

std::optional<std::vector<std::string_view>> SchedulerPlugin::subscribed_events() const {
    std::vector<std::string_view> keys;
    for (const Task& task : tasks_) keys.push_back(task.trigger);
    std::ranges::sort(keys);
    const auto repeated = std::ranges::unique(keys);
    keys.erase(repeated.begin(), repeated.end());
    return keys;
}

void SchedulerPlugin::on_event(const Event& event, const BotContext& bot) {
    const std::string_view key = bot.event_registry.get_key(event.event_type);
    for (const Task& task : tasks_) {
        if (key.empty() || task.trigger != key) continue;
        if (task.is_command) {
            log::info("Scheduler: executing RCON command",
                      {{"event", key}, {"command", without_secrets(task.action)}});
            bot.execute(task.action);
        } else {
            log::info("Scheduler: saying message", {{"event", key}, {"message", task.action}});
            bot.say(task.action);
        }
    }
}

}  // namespace qv
