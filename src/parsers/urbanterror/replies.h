#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/event.h"
#include "model/client.h"

// Parsers for the game server's RCON replies. They never fail: unrecognised lines are skipped.
namespace qv {

// One row of the reply to "status".
struct StatusPlayer {
    std::string slot;
    std::int32_t score = 0;
    std::uint32_t ping = 0;
    std::string name;
    std::string address;  // with its port, or the word "bot"

    std::string ip() const;           // the address without its port
    std::string player_name() const;  // as PlayerInfo has it
};
// Whether the row shows that player. A router can give them another port, and they can take another
// name, but not both at once.
bool is_same_player(const StatusPlayer& row, const Client& player);
// A player who is still loading has ping 0.
std::vector<StatusPlayer> read_status(std::string_view reply);
// Whether the reply contains the player table, even an empty one.
bool has_status_header(std::string_view reply);

inline constexpr std::size_t full_guid_length = 32;

// The reply to "dumpuser". Missing values are empty. Of a repeated "ip", "cl_guid" or "authl" key
// the first counts: a player can append keys of their own.
struct PlayerInfo {
    std::string cid;        // the queried slot
    std::string name = {};  // without blanks: the game removes them
    std::string guid = {};
    std::string address = {};  // with port
    std::string ip = {};       // without port
    std::string team = {};
    std::string authl = {};   // game account
    std::string cg_rgb = {};  // armband colour
    std::string gear = {};
    // The reply has several "name" keys, because it pads a forged "name " to look like the real
    // one. `name` is empty then.
    bool is_name_ambiguous = false;
    bool is_account_validated = false;  // `authl` is from the game log, not from the userinfo
    // The log line shows that "dumpuser" would crash the game server, or ends before the GUID does.
    bool is_invalid = false;
};
PlayerInfo read_player_info(std::string_view cid, std::string_view reply);
// The same from a ClientUserinfo line of the game log. Its keys are exact, so the first "name"
// counts.
PlayerInfo read_player_info(const Event& userinfo);
// The pairs of an "EVT_CLIENT_INFO_CHANGE"; empty when its data has another form.
using UserInfo = std::vector<std::pair<std::string, std::string>>;
UserInfo read_userinfo(const Event& event);

// The teams in the reply to "players".
struct PlayerTeam {
    std::string slot;
    Team team = Team::Unknown;
};
std::vector<PlayerTeam> read_player_teams(std::string_view reply);

// The variables in the reply to "serverinfo", by name.
std::map<std::string, std::string> read_server_info(std::string_view reply);

// The map names in the reply to "fdir *.bsp", in its order.
std::vector<std::string> read_map_names(std::string_view reply);

}  // namespace qv
