#pragma once

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string_view>

namespace qv {

struct BuiltInEvent {
    std::string_view key;
    std::string_view name;
};

// The first registry of a process numbers them from 1 to 56 in this order.
inline constexpr BuiltInEvent built_in_events[] = {
    {"EVT_EXIT", "Program Exit"},
    {"EVT_STOP", "Stop Process"},
    {"EVT_UNKNOWN", "Unknown Event"},
    {"EVT_CUSTOM", "Custom Event"},
    {"EVT_PLUGIN_ENABLED", "Plugin Enabled"},
    {"EVT_PLUGIN_DISABLED", "Plugin Disabled"},
    {"EVT_PLUGIN_LOADED", "Plugin Loaded"},
    {"EVT_PLUGIN_UNLOADED", "Plugin Unloaded"},
    {"EVT_CLIENT_SAY", "Say"},
    {"EVT_CLIENT_TEAM_SAY", "Team Say"},
    {"EVT_CLIENT_SQUAD_SAY", "Squad Say"},
    {"EVT_CLIENT_PRIVATE_SAY", "Private Message"},
    {"EVT_CLIENT_CONNECT", "Client Connect"},
    {"EVT_CLIENT_AUTH", "Client Authenticated"},
    {"EVT_CLIENT_DISCONNECT", "Client Disconnect"},
    {"EVT_CLIENT_UPDATE", "Client Update"},
    {"EVT_CLIENT_KILL", "Client Kill"},
    {"EVT_CLIENT_GIB", "Client Gib"},
    {"EVT_CLIENT_GIB_TEAM", "Client Gib Team"},
    {"EVT_CLIENT_GIB_SELF", "Client Gib Self"},
    {"EVT_CLIENT_SUICIDE", "Client Suicide"},
    {"EVT_CLIENT_KILL_TEAM", "Client Team Kill"},
    {"EVT_CLIENT_DAMAGE", "Client Damage"},
    {"EVT_CLIENT_DAMAGE_SELF", "Client Damage Self"},
    {"EVT_CLIENT_DAMAGE_TEAM", "Client Team Damage"},
    {"EVT_CLIENT_JOIN", "Client Join Team"},
    {"EVT_CLIENT_NAME_CHANGE", "Client Name Change"},
    {"EVT_CLIENT_TEAM_CHANGE", "Client Team Change"},
    {"EVT_CLIENT_TEAM_CHANGE2", "Client Team Change 2"},
    {"EVT_CLIENT_ITEM_PICKUP", "Client Item Pickup"},
    {"EVT_CLIENT_ACTION", "Client Action"},
    {"EVT_CLIENT_KICK", "Client Kicked"},
    {"EVT_CLIENT_BAN", "Client Banned"},
    {"EVT_CLIENT_BAN_TEMP", "Client Temp Banned"},
    {"EVT_CLIENT_UNBAN", "Client Unbanned"},
    {"EVT_CLIENT_WARN", "Client Warned"},
    {"EVT_CLIENT_NOTICE", "Client given a notice"},
    {"EVT_GAME_ROUND_START", "Game Round Start"},
    {"EVT_GAME_ROUND_END", "Game Round End"},
    {"EVT_GAME_WARMUP", "Game Warmup"},
    {"EVT_GAME_EXIT", "Game Exit"},
    {"EVT_GAME_MAP_CHANGE", "Map Changed"},
    {"EVT_CLIENT_INFO_CHANGE", "Client Info Changed"},
    {"EVT_CLIENT_RADIO", "Client Radio"},
    {"EVT_CLIENT_CALLVOTE", "Client Callvote"},
    {"EVT_CLIENT_VOTE", "Client Vote"},
    {"EVT_CLIENT_FLAG_PICKUP", "Client Flag Pickup"},
    {"EVT_CLIENT_FLAG_DROPPED", "Client Flag Dropped"},
    {"EVT_CLIENT_FLAG_CAPTURED", "Client Flag Captured"},
    {"EVT_CLIENT_FLAG_RETURNED", "Client Flag Returned"},
    {"EVT_CLIENT_BOMB_PLANTED", "Client Bomb Planted"},
    {"EVT_CLIENT_BOMB_DEFUSED", "Client Bomb Defused"},
    {"EVT_CLIENT_BOMB_EXPLODED", "Client Bomb Exploded"},
    {"EVT_CLIENT_ASSIST", "Client Assist"},
    {"EVT_SURVIVOR_WIN", "Survivor Win"},
    {"EVT_CLIENT_SPAWN", "Client Spawn"},
};

// The key of a built-in event. A string literal converts to it only if it is such a key, so a
// misspelt key does not compile.
class EventKey {
public:
    consteval EventKey(const char* key) : text_(key) {
        if (std::ranges::find(built_in_events, text_, &BuiltInEvent::key) ==
            std::end(built_in_events)) {
            throw std::invalid_argument("unknown event key");
        }
    }

    constexpr std::string_view text() const { return text_; }

private:
    std::string_view text_;
};

}  // namespace qv
