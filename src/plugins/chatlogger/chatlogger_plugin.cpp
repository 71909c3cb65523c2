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
    ChatWriter::Line line{{}, *event.client_id, expand_home(settings().log_dir)};
    line.message.channel = channel;
    line.message.message = *event.text();
    if (const auto player = player_in(bot, event.client_id)) {
        line.message.client_id = player->id;
        line.message.client_name = player->name;
        if (player->id <= 0 && !player->guid.empty()) line.guid = player->guid;
    }
    if (!writer_) writer_.emplace(bot.storage);
    writer_->write(std::move(line));
}

}  // namespace qv
