#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "plugins/chatlogger/chat_writer.h"
#include "plugins/support/built_in_plugin.h"

namespace qv {

struct ChatLogSettings {
    std::string log_dir = "chat_logs";

    static auto table() {
        return std::tuple(setting("log_dir", &ChatLogSettings::log_dir, "Log directory",
                                  "Directory for the daily chat log files"));
    }
};

// Logs chat to one file per day, and to the store for the web interface. Writes on its own thread,
// so that a slow store does not delay moderation.
class ChatLogPlugin : public PluginWith<ChatLogSettings> {
public:
    ChatLogPlugin();
    void on_startup() override;

private:
    void log_chat(std::string_view channel, const Event& event, const BotContext& bot);

    std::optional<ChatWriter> writer_;  // created with the first line
};

}  // namespace qv
