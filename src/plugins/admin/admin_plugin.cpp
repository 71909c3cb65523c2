#include "plugins/admin/admin_plugin.h"

#include <utility>

#include "base/log.h"
#include "plugins/admin/ban_check.h"
#include "plugins/commands/chat_commands.h"

namespace qv {

AdminPlugin::AdminPlugin(std::shared_ptr<CommandState> state)
    : PluginWith("Administration",
                 {.name = "admin",
                  .description = "Core administration commands (!kick, !ban, !warn, etc.)"}),
      state_(std::move(state)) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"},
       [this](const Event& event, const BotContext& bot) {
           run_chat_command(event, bot, info().name, *state_);
       });
    on({"EVT_CLIENT_AUTH"}, check_ban_on_join);
}

void AdminPlugin::on_startup() {
    log::info("Admin plugin started");
}

void AdminPlugin::settings_loaded() {
    state_->rules = settings().rules;
    state_->spam_messages = settings().spam_messages;
}

}  // namespace qv
