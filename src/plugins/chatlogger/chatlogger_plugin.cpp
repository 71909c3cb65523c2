#include "plugins/chatlogger/chatlogger_plugin.h"

#include <fmt/format.h>

#include <cerrno>
#include <exception>
#include <filesystem>
#include <fstream>
#include <system_error>

#include "base/error.h"
#include "base/log.h"
#include "base/time.h"
#include "model/chat.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

void store(const BotContext& bot, const Client& player, std::string_view channel,
           std::string_view text) {
    ChatMessage message;
    message.client_id = player.id;
    message.client_name = player.name;
    message.channel = channel;
    message.message = text;
    try {
        bot.storage.save_chat_message(message);
    } catch (const std::exception& error) {
        log::warn("Failed to persist chat message to DB", {{"error", error.what()}});
    }
}

}  // namespace

ChatLogPlugin::ChatLogPlugin()
    : PluginWith("Chat log", {.name = "chatlogger",
                              .description = "Logs all chat messages to daily rotating files"}) {
    const auto keep_as = [this](std::string_view channel) {
        return [this, channel](const Event& event, const BotContext& bot) {
            keep(channel, event, bot);
        };
    };
    on({"EVT_CLIENT_SAY"}, keep_as("SAY"));
    on({"EVT_CLIENT_TEAM_SAY"}, keep_as("TEAM"));
    on({"EVT_CLIENT_PRIVATE_SAY"}, keep_as("PM"));
}

void ChatLogPlugin::on_startup() {
    log::info("ChatLogger plugin started", {{"log_dir", settings().log_dir}});
}

void ChatLogPlugin::keep(std::string_view channel, const Event& event,
                         const BotContext& bot) const {
    const std::string* text = event.text();
    if (!event.client_id || !text) return;
    append_to_file(channel, *event.client_id, *text);
    // Stored chat belongs to stored players.
    const auto player = player_in(bot, event.client_id);
    if (player && player->id > 0) store(bot, *player, channel, *text);
}

void ChatLogPlugin::append_to_file(std::string_view channel, std::int64_t slot,
                                   std::string_view text) const {
    const std::filesystem::path folder = settings().log_dir;
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) {
        log::error("Failed to create chat log directory", {{"error", error.message()}});
        return;
    }
    const std::string time = sql_time(now());  // "2025-01-31 18:04:05"
    std::ofstream file(folder / fmt::format("chat_{}.log", time.substr(0, 10)), std::ios::app);
    if (!file) {
        log::error("Failed to open chat log file", {{"error", system_error_text(errno)}});
        return;
    }
    file << fmt::format("[{}] [{}] client#{}: {}\n", time.substr(11), channel, slot, text);
    file.close();
    if (!file) log::error("Failed to write chat log", {{"error", system_error_text(errno)}});
}

}  // namespace qv
