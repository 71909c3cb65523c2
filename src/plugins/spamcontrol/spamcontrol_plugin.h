#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct SpamControlSettings {
    std::uint32_t max_messages = 5;
    std::int64_t time_window_secs = 10;
    std::uint32_t max_repeats = 3;

    static auto table() {
        return std::tuple(
            setting("max_messages", &SpamControlSettings::max_messages, "Maximum messages",
                    "Players who send more chat messages within the time window are warned. 0 "
                    "warns at every message"),
            setting("time_window_secs", &SpamControlSettings::time_window_secs,
                    "Time window (seconds)", "Period in which chat messages are counted"),
            setting("max_repeats", &SpamControlSettings::max_repeats, "Repeat limit",
                    "Number of identical messages in a row at which a player is warned. A pause of "
                    "the time window ends the row. 0 warns at every repeat"));
    }
};

// Warns players who flood the chat or repeat a message.
class SpamControlPlugin : public PluginWith<SpamControlSettings> {
public:
    SpamControlPlugin();
    void on_startup() override;

private:
    using Clock = std::chrono::steady_clock;
    struct Chat {
        std::deque<Clock::time_point> times;  // within the window, oldest first
        std::optional<std::string> last_message;
        std::uint32_t repeats = 0;
    };

    void check(const Event& event, const BotContext& bot);
    bool is_flooding(Chat& chat) const;
    bool is_repeating(Chat& chat, const std::string& text) const;

    // By slot, so that reconnecting does not reset the counters.
    std::map<std::int64_t, Chat> chats_;
};

}  // namespace qv
