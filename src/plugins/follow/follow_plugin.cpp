#include "plugins/follow/follow_plugin.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "plugins/commands/command.h"
#include "plugins/commands/player_search.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

constexpr std::string_view follow_command = "!follow ";
constexpr std::string_view unfollow_command = "!unfollow ";

std::string_view argument_of(std::string_view command, std::string_view text) {
    while (text.starts_with(command)) text.remove_prefix(command.size());
    return trim(text);
}

bool may_follow(const std::optional<Client>& player) {
    return player && player->level() >= find_command("follow")->level;
}

// The reply unless exactly one player was found.
std::string not_found_text(const std::vector<Client>& found, std::string_view name) {
    if (found.empty()) return fmt::format("^7No player found matching ^1{}", name);
    return fmt::format("^7Multiple matches for ^3{}^7. Be more specific.", name);
}

}  // namespace

FollowPlugin::FollowPlugin()
    : PluginWith("Follow players",
                 {.name = "follow",
                  .description =
                      "Admin command to follow a player and get notifications about their activity",
                  .requires_plugins = {"admin"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_SAY"}, &FollowPlugin::on_chat);
    on({"EVT_CLIENT_KILL", "EVT_CLIENT_KILL_TEAM"}, &FollowPlugin::on_kill);
    on({"EVT_CLIENT_TEAM_CHANGE"}, &FollowPlugin::on_team_change);
    on({"EVT_CLIENT_DISCONNECT"}, &FollowPlugin::on_disconnect);
}

void FollowPlugin::on_startup() {
    log::info("Follow plugin started");
}

void FollowPlugin::on_chat(const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.text()) return;
    const std::int64_t speaker = *event.client_id;
    const std::string_view text = *event.text();
    const bool is_follow = text.starts_with(follow_command);
    if (!is_follow && !text.starts_with(unfollow_command)) {
        return notify_followers(bot, speaker,
                                fmt::format("^2{} ^7said: {}", player_name(bot, speaker), text));
    }
    if (!may_follow(player_in(bot, speaker))) {
        return bot.message(slot_text(speaker), no_permission);
    }
    bot.message(slot_text(speaker),
                is_follow ? follow(bot, speaker, argument_of(follow_command, text))
                          : unfollow(bot, speaker, argument_of(unfollow_command, text)));
}

std::string FollowPlugin::follow(const BotContext& bot, std::int64_t follower,
                                 std::string_view name) {
    const std::vector<Client> found = find_connected(bot, name);
    if (found.size() != 1) return not_found_text(found, name);
    const Client& player = found.front();
    std::vector<std::int64_t>& followers = followers_[slot_number(*player.cid).value()];
    if (std::ranges::find(followers, follower) == followers.end()) followers.push_back(follower);
    log::info("Admin started following player",
              {{"admin", follower}, {"target", player.id}, {"name", player.name}});
    return "^7Now following ^2" + player.name;
}

std::string FollowPlugin::unfollow(const BotContext& bot, std::int64_t follower,
                                   std::string_view name) {
    const std::vector<Client> found = find_connected(bot, name);
    if (found.size() != 1) return not_found_text(found, name);
    const auto followers = followers_.find(slot_number(*found.front().cid).value());
    if (followers == followers_.end() || std::erase(followers->second, follower) == 0) {
        return "^7You are not following that player.";
    }
    return "^7Stopped following ^2" + found.front().name;
}

void FollowPlugin::on_kill(const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.target_id) return;
    const std::string killer = player_name(bot, *event.client_id);
    const std::string victim = player_name(bot, *event.target_id);
    notify_followers(bot, *event.client_id, fmt::format("^2{} ^7killed ^2{}", killer, victim));
    notify_followers(bot, *event.target_id,
                     fmt::format("^2{} ^7was killed by ^2{}", victim, killer));
}

void FollowPlugin::on_team_change(const Event& event, const BotContext& bot) {
    if (!event.client_id) return;
    notify_followers(bot, *event.client_id,
                     fmt::format("^2{} ^7changed team to ^3{}", player_name(bot, *event.client_id),
                                 event.text() ? *event.text() : "unknown"));
}

void FollowPlugin::on_disconnect(const Event& event, const BotContext& bot) {
    if (!event.client_id) return;
    notify_followers(bot, *event.client_id,
                     fmt::format("^2{} ^7disconnected", disconnected_name(bot, *event.client_id)));
}

void FollowPlugin::notify_followers(const BotContext& bot, std::int64_t slot,
                                    std::string_view text) const {
    const auto followers = followers_.find(slot);
    if (followers == followers_.end()) return;
    for (const std::int64_t follower : followers->second) {
        if (!may_follow(player_in(bot, follower))) continue;  // the follower has left
        bot.message(slot_text(follower), fmt::format("^7[follow] {}", text));
    }
}

}  // namespace qv
