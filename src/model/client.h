#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"
#include "record/value.h"

namespace qv {

enum class Team : std::uint8_t { Unknown, Free, Spectator, Red, Blue };

constexpr auto words(Team) {
    return std::to_array<std::string_view>({"Unknown", "Free", "Spectator", "Red", "Blue"});
}

// Parses a team as the game writes it: a number or a word.
Team team_from_game(std::string_view text);

// Parses a slot number of one to three digits.
std::optional<std::int64_t> slot_number(std::string_view cid);
// Normalizes an IPv4 or IPv6 address; nullopt if the text is not one.
std::optional<std::string> ip_address(std::string_view text);

// A player: the stored profile and, while connected, the live state.
struct Client {
    Client() = default;
    Client(std::string player_guid, std::string player_name);

    // The stored profile.
    std::int64_t id = 0;  // 0 until stored
    std::string guid;
    std::string name;
    std::string pbid;
    std::string greeting;
    std::string login;
    std::string password;  // a salted hash
    std::string auth;      // game account
    std::uint64_t group_bits = 0;
    bool auto_login = true;
    Time time_add = now();
    Time time_edit = now();
    std::optional<Time> last_visit;
    std::optional<std::string> ip;

    // The live state.
    std::optional<std::string> cid;  // slot
    std::uint64_t serial = 0;        // identifies the connection; survives map changes
    std::string address;             // with port; empty while unknown
    bool connected = true;
    std::uint64_t log_position = 0;  // of the game log at identification; see SlotTracker
    bool banned = false;             // about to be removed; their commands are ignored
    bool awaits_reconnect = false;   // has not reconnected since the map started
    bool is_loading = false;         // connected, but not yet in the game; misses most messages
    Team team = Team::Unknown;
    std::int32_t score = 0;
    std::uint32_t ping = 0;
    std::optional<std::uint32_t> mask_level;  // shown in place of the real one; changes no rights
    std::uint64_t fleet_bits = 0;             // rights granted for this server only; never stored
    std::optional<std::string> gear;
    std::optional<std::string> authl;   // account of this connection
    bool is_account_validated = false;  // the game log named `authl`, so userinfo cannot replace it
    std::optional<std::string> current_name;
    std::optional<std::string> armband;
    std::map<std::string, std::map<std::string, Json, std::less<>>, std::less<>> vars;

    // The effective level: the higher of the player's own and the one granted by the fleet.
    std::uint32_t level() const;
    // The level shown to other players.
    std::uint32_t shown_level() const;
    // The live name, else the stored one.
    const std::string& display_name() const;

    // A plugin's per-player variable, kept while the player is connected.
    const Json* get_var(std::string_view plugin, std::string_view variable) const;
    void set_var(std::string_view plugin, std::string_view variable, Json value);
};

}  // namespace qv
