#pragma once

#include <string>
#include <string_view>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct ChatLogSettings {
    std::string log_dir = "chat_logs";

    static auto table() {
        return std::tuple(setting("log_dir", &ChatLogSettings::log_dir, "Folder",
                                  "Where the chat of each day becomes a file"));
    }
};

// Keeps what players say: in a file a day, and in the store for the web interface.
class ChatLogPlugin : public PluginWith<ChatLogSettings> {
public:
    ChatLogPlugin();
    void on_startup() override;

private:
    void keep(std::string_view channel, const Event& event, const BotContext& bot) const;
    void append_to_file(std::string_view channel, std::int64_t slot, std::string_view text) const;
};

}  // namespace qv
