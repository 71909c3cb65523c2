#include "plugins/poweradminurt/poweradminurt_plugin.h"

#include <utility>

#include "base/log.h"
#include "plugins/commands/chat_commands.h"

namespace qv {

PowerAdminUrtPlugin::PowerAdminUrtPlugin(std::shared_ptr<CommandState> state)
    : PluginWith("Match control",
                 {.name = "poweradminurt",
                  .description = "Urban Terror 4.3 specific administration commands (!slap, !nuke, "
                                 "!gear, etc.)",
                  .requires_plugins = {"admin"},
                  .games = {"iourt43"},
                  .after_plugins = {"admin"}}),
      state_(std::move(state)) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"},
       [this](const Event& event, const BotContext& bot) {
           run_chat_command(event, bot, info().name, *state_);
       });
    on({"EVT_CLIENT_CALLVOTE"}, &PowerAdminUrtPlugin::remember_vote);
    on({"EVT_GAME_MAP_CHANGE"}, [this](const Event&, const BotContext&) { state_->vote.reset(); });
}

void PowerAdminUrtPlugin::on_startup() {
    log::info("PowerAdminUrt plugin started");
}

void PowerAdminUrtPlugin::remember_vote(const Event& event, const BotContext& bot) {
    if (const std::string* vote = event.text()) {
        state_->vote = {*vote, std::chrono::steady_clock::now(), bot.clients.get_all()};
    }
}

}  // namespace qv
