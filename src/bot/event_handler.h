#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"
#include "core/event.h"
#include "parsers/urbanterror/replies.h"
#include "plugins/registry.h"

namespace qv {

// Does everything that an event means to the bot: keeps the table of players, the game state and
// the store in step, hands the event and what it implies to the plugins, and then sends it on. Used
// by one thread, event after event.
class EventHandler {
public:
    // Where events go when the plugins have seen them. May wait; must not throw.
    using Forward = std::function<void(const Event&)>;
    // The event that will be handled next, if it has come already.
    using Upcoming = std::function<std::optional<Event>()>;

    EventHandler(
        const BotContext& bot, PluginRegistry& plugins, Forward forward,
        Upcoming upcoming = [] { return std::nullopt; });

    // Whatever fails is logged, and the rest is still done.
    void handle(Event event);

private:
    // Brings the bot up to date and returns what became of it besides the event itself.
    std::vector<Event> take_note(const Event& event);
    void player_connected(const std::string& cid);
    std::optional<PlayerInfo> logged_return(const std::string& cid) const;
    void player_known(const std::string& cid, const PlayerInfo& answer);
    void compare_with_log(const std::string& cid, const PlayerInfo& logged);
    void account_known(const std::string& cid, const std::string& account);
    std::vector<Event> user_info_changed(const std::string& cid, const std::string& text);
    std::optional<Event> team_reported(const std::string& cid, std::string_view value);
    std::optional<Event> name_reported(const std::string& cid, const std::string& name);
    void map_changed(const MapChange& change);

    const BotContext& bot_;
    PluginRegistry& plugins_;
    Forward forward_;
    Upcoming upcoming_;
};

}  // namespace qv
