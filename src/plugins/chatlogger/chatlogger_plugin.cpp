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

void append_to_file(const std::filesystem::path& folder, std::int64_t slot,
                    const ChatMessage& message) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) {
        log::error("Failed to create chat log directory", {{"error", error.message()}});
        return;
    }
    const std::string time = sql_time(message.time_add);  // "2025-01-31 18:04:05"
    std::ofstream file(folder / fmt::format("chat_{}.log", time.substr(0, 10)), std::ios::app);
    if (!file) {
        log::error("Failed to open chat log file", {{"error", system_error_text(errno)}});
        return;
    }
    file << fmt::format("[{}] [{}] client#{}: {}\n", time.substr(11), message.channel, slot,
                        message.message);
    file.close();
    if (!file) log::error("Failed to write chat log", {{"error", system_error_text(errno)}});
}

void store(Storage& storage, const ChatMessage& message) {
    try {
        storage.save_chat_message(message);
    } catch (const std::exception& error) {
        log::warn("Failed to persist chat message to DB", {{"error", error.what()}});
    }
}

}  // namespace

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
    writer_.run([message, slot = *event.client_id, folder = settings().log_dir,
                 storage = &bot.storage](const std::stop_token&) {
        append_to_file(folder, slot, message);
        if (message.client_id > 0) store(*storage, message);
    });
}

}  // namespace qv
