#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Reports a player's activity privately to the moderators who follow them: "!follow rico",
// "!unfollow rico". Following is by slot, so it carries over to a slot's next occupant.
class FollowPlugin : public PluginWith<NoSettings> {
public:
    FollowPlugin();
    void on_startup() override;

private:
    void on_chat(const Event& event, const BotContext& bot);
    void on_kill(const Event& event, const BotContext& bot);
    void on_team_change(const Event& event, const BotContext& bot);
    void on_disconnect(const Event& event, const BotContext& bot);

    std::string follow(const BotContext& bot, std::int64_t follower, std::string_view name);
    std::string unfollow(const BotContext& bot, std::int64_t follower, std::string_view name);
    void notify_followers(const BotContext& bot, std::int64_t slot, std::string_view text) const;

    std::map<std::int64_t, std::vector<std::int64_t>> followers_;  // by followed slot
};

}  // namespace qv
