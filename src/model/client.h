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

// A side as the game writes it: a number or a word.
Team team_from_game(std::string_view text);

// The number of a slot; nothing when the text names none: one to three digits.
std::optional<std::int64_t> slot_number(std::string_view cid);
// The text as an IPv4 or IPv6 address in its usual form; nothing when it is none.
std::optional<std::string> ip_address(std::string_view text);

// One player: the stored profile and, while he is on the server, his live state.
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
    std::uint64_t serial = 0;        // of his stay; a new map does not end it
    bool connected = true;
    std::uint64_t log_position = 0;  // of the game log when he was identified; see SlotTracker
    bool banned = false;             // he is about to be removed, and his commands are ignored
    bool awaits_reconnect = false;   // a map has started and he has not reconnected yet
    Team team = Team::Unknown;
    std::int32_t score = 0;
    std::uint32_t ping = 0;
    std::optional<std::uint32_t> mask_level;  // shown in place of the real one; changes no rights
    std::uint64_t fleet_bits = 0;             // rights granted for this server only; never stored
    std::optional<std::string> gear;
    std::optional<std::string> authl;  // account of this connection
    std::optional<std::string> current_name;
    std::optional<std::string> armband;
    std::map<std::string, std::map<std::string, Json, std::less<>>, std::less<>> vars;

    // What he may do: his own rights or those granted by the fleet, whichever are higher.
    std::uint32_t level() const;
    // What others are shown.
    std::uint32_t shown_level() const;
    // The live name, else the stored one.
    const std::string& display_name() const;

    // A variable that a plugin keeps on the player while he is connected.
    const Json* get_var(std::string_view plugin, std::string_view variable) const;
    void set_var(std::string_view plugin, std::string_view variable, Json value);
};

}  // namespace qv
