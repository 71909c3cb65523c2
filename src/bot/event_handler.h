#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"
#include "core/event.h"
#include "parsers/urbanterror/replies.h"
#include "plugins/registry.h"

namespace qv {

// Processes events one at a time: updates the player table, the game state and the store,
// dispatches the event and its derived events to the plugins, and forwards them. Not thread-safe.
class EventHandler {
public:
    // Receives each event after the plugins. May block; must not throw.
    using Forward = std::function<void(const Event&)>;
    // Returns the next event if it is queued already.
    using Peek = std::function<std::optional<Event>()>;

    EventHandler(
        const BotContext& bot, PluginRegistry& plugins, Forward forward,
        Peek peek = [] { return std::nullopt; });

    // An error in one step is logged, and the remaining steps still run.
    void handle(Event event);

private:
    // Returns the derived events.
    std::vector<Event> update_state(const Event& event);
    void on_map_change(const MapChange& change);
    void on_connect(const std::string& cid);
    void on_account(const std::string& cid, const std::string& account);
    void on_client_userinfo(const PlayerInfo& logged);
    std::vector<Event> on_userinfo_changed(const std::string& cid, const UserInfo& pairs);

    std::optional<PlayerInfo> peek_userinfo(const std::string& cid) const;
    void admit(const PlayerInfo& info, bool is_loading);
    std::optional<Event> update_team(const std::string& cid, std::string_view value);
    std::optional<Event> update_name(const std::string& cid, const std::string& name);

    const BotContext& bot_;
    PluginRegistry& plugins_;
    Forward forward_;
    Peek peek_;
    std::uint64_t log_position_ = 0;           // of the latest event from the log
    std::int64_t event_time_ = 0;              // of the event being handled
    std::set<std::string> awaiting_userinfo_;  // slots without a ClientUserinfo since their connect
};

}  // namespace qv
