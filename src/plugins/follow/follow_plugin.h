#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Tells moderators privately what a player does whom they follow: "!follow rico", "!unfollow rico".
// Slots follow slots: whoever takes one over takes over its part as well.
class FollowPlugin : public PluginWith<NoSettings> {
public:
    FollowPlugin();
    void on_startup() override;

private:
    void said(const Event& event, const BotContext& bot);
    void killed(const Event& event, const BotContext& bot);
    void changed_team(const Event& event, const BotContext& bot);
    void left(const Event& event, const BotContext& bot);

    std::string follow(const BotContext& bot, std::int64_t follower, std::string_view name);
    std::string unfollow(const BotContext& bot, std::int64_t follower, std::string_view name);
    void notify_followers(const BotContext& bot, std::int64_t slot, std::string_view text) const;

    std::map<std::int64_t, std::vector<std::int64_t>> followers_;  // by the slot that they follow
};

}  // namespace qv
