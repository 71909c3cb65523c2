#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "model/client.h"

// Readers of what the game server prints in answer to its console commands. None of them fails:
// lines that are something else are skipped.
namespace qv {

// One row of the answer to "status".
struct StatusPlayer {
    std::string slot;
    std::int32_t score = 0;
    std::uint32_t ping = 0;
    std::string name;
    std::string address;  // with its port, or the word "bot"
};
std::vector<StatusPlayer> read_status(std::string_view reply);

// The answer to "dumpuser". What the server did not tell is empty.
struct PlayerInfo {
    std::string cid;  // the slot that was asked for
    std::string name;
    std::string guid;
    std::string ip;  // without port
    std::string team;
    std::string authl;   // game account
    std::string cg_rgb;  // armband colour
    std::string gear;
};
PlayerInfo read_player_info(std::string_view cid, std::string_view reply);
// The same from what the game log tells about a player.
using UserInfo = std::vector<std::pair<std::string, std::string>>;
PlayerInfo read_player_info(std::string_view cid, const UserInfo& pairs);

// The teams in the answer to "players".
struct PlayerTeam {
    std::string slot;
    Team team = Team::Unknown;
};
std::vector<PlayerTeam> read_player_teams(std::string_view reply);

// The variables in the answer to "serverinfo", by name.
std::map<std::string, std::string> read_server_info(std::string_view reply);

// The value in the answer to a variable's bare name, without the colour code that closes it.
// Nothing when the server did not answer with a value.
std::optional<std::string> read_cvar_value(std::string_view reply);

// The map names in the answer to "fdir *.bsp", in its order.
std::vector<std::string> read_map_names(std::string_view reply);

}  // namespace qv
