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
            setting("min_level", &CallvoteSettings::min_level, "Minimum level",
                    "Admin level required to call a vote"),
            setting("blocked_votes", &CallvoteSettings::blocked_votes, "Blocked vote types",
                    "Vote types that are always vetoed: kick, nextmap, map, cyclemap and so on"));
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
