#include "plugins/chatlogger/chatlogger_plugin.h"

#include <utility>

#include "base/file.h"
#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

ChatLogPlugin::ChatLogPlugin()
    : PluginWith("Chat log", {.name = "chatlogger",
                              .description = "Logs all chat messages to daily rotating files"}) {
    const auto log_as = [this](std::string_view channel) {
        return [this, channel](const Event& event, const BotContext& bot) {
            log_chat(channel, event, bot);
        };
    };
    on({"EVT_CLIENT_SAY"}, log_as("SAY"));
    on({"EVT_CLIENT_TEAM_SAY"}, log_as("TEAM"));
    on({"EVT_CLIENT_PRIVATE_SAY"}, log_as("PM"));
}

void ChatLogPlugin::on_startup() {
    log::info("ChatLogger plugin started", {{"log_dir", settings().log_dir}});
}

void ChatLogPlugin::log_chat(std::string_view channel, const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.text()) return;
    ChatMessage message;
    message.channel = channel;
    message.message = *event.text();
    if (const auto player = player_in(bot, event.client_id)) {
        message.client_id = player->id;
        message.client_name = player->name;
    }
    if (!writer_) writer_.emplace(bot.storage);
    writer_->write({std::move(message), *event.client_id, expand_home(settings().log_dir)});
}

}  // namespace qv
