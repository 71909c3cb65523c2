#pragma once

#include <string>

namespace qv {

class Call;

// The commands of the match-control plugin. Their levels are in the command table.
namespace commands {

// team_commands.cpp
std::string balance(Call& call);
std::string teams(Call& call);
std::string swap(Call& call);
std::string force(Call& call);
std::string shuffleteams(Call& call);

// match_commands.cpp
std::string nuke(Call& call);
std::string slap(Call& call);
std::string veto(Call& call);
std::string forcevote(Call& call);
std::string ident(Call& call);
std::string gear(Call& call);
std::string muteall(Call& call);

}  // namespace commands
}  // namespace qv
