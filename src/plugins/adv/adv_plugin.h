#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct AdvSettings {
    std::vector<std::string> messages = {
        "^2Welcome to the server!",
        "^3Visit our website for more info",
        "^7Type ^2!help ^7for a list of commands",
        "^7Type ^2!register ^7to save your stats",
    };
    std::int64_t interval_secs = 120;

    static auto table() {
        return std::tuple(
            setting("messages", &AdvSettings::messages, "Messages",
                    "Shown in rotation, one at the start of each round. If there are none, the "
                    "default ones are shown")
                .never_empty(),
            setting("interval_secs", &AdvSettings::interval_secs, "Interval (seconds)",
                    "Has no effect: one message is shown per round"));
    }
};

// Announces the next advertisement at every round start.
class AdvPlugin : public PluginWith<AdvSettings> {
public:
    AdvPlugin();
    void on_startup() override;

private:
    void say_next(const Event& event, const BotContext& bot);

    std::size_t next_ = 0;
};

}  // namespace qv
