#include "plugins/customcommands/customcommands_plugin.h"

#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {

CustomcommandsPlugin::CustomcommandsPlugin(std::shared_ptr<const CommandState> state)
    : PluginWith("Custom commands", {.name = "customcommands",
                                     .description = "User-defined text commands",
                                     .after_plugins = {"admin"}}),
      state_(std::move(state)) {
    on({"EVT_CLIENT_SAY"}, &CustomcommandsPlugin::on_chat);
}

void CustomcommandsPlugin::on_startup() {
    log::info("CustomCommands plugin started", {{"commands", settings().commands.size()}});
}

void CustomcommandsPlugin::on_chat(const Event& event, const BotContext& bot) {
    if (!event.text() || !event.client_id) return;
    const std::string_view chat = trim(*event.text());
    if (!chat.starts_with('!')) return;
    const auto typed = words(chat.substr(1));
    if (typed.empty()) return;
    const auto command = settings().commands.find(lower(typed.front()));
    if (command == settings().commands.end()) return;
    if (command->first == "rules" && !state_->rules.empty()) return;
    bot.message(slot_text(*event.client_id), command->second);
}

}  // namespace qv
