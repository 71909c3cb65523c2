#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct CallvoteSettings {
    std::uint32_t min_level = 0;
    std::vector<std::string> blocked_votes;

    static auto table() {
        return std::tuple(
            setting("min_level", &CallvoteSettings::min_level, "Lowest level",
                    "Players below this admin level may not call votes"),
            setting("blocked_votes", &CallvoteSettings::blocked_votes, "Blocked votes",
                    "Kinds of vote that nobody may call, in lower case: kick, map"));
    }
};

// Stores the votes that players call and vetoes those that are not allowed.
class CallvotePlugin : public PluginWith<CallvoteSettings> {
public:
    CallvotePlugin();
    void on_startup() override;

private:
    void vote_called(const Event& event, const BotContext& bot);
    bool is_blocked(std::string_view type) const;
};

}  // namespace qv
