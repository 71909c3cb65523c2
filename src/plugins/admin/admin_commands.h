#pragma once

#include <string>

namespace qv {

class Call;

// The commands of the admin plugin. Their levels are in the command table.
namespace commands {

// information.cpp
std::string help(Call& call);
std::string leveltest(Call& call);
std::string time(Call& call);
std::string version_info(Call& call);
std::string rules(Call& call);
std::string status(Call& call);
std::string spam(Call& call);
std::string spams(Call& call);
std::string say(Call& call);
std::string scream(Call& call);

// players.cpp
std::string list(Call& call);
std::string longlist(Call& call);
std::string admins(Call& call);
std::string regulars(Call& call);
std::string find(Call& call);
std::string lookup(Call& call);
std::string seen(Call& call);
std::string aliases(Call& call);
std::string clientinfo(Call& call);
std::string poke(Call& call);

// warnings.cpp
std::string warn(Call& call);
std::string warns(Call& call);
std::string warntest(Call& call);
std::string warninfo(Call& call);
std::string warnremove(Call& call);
std::string warnclear(Call& call);
std::string notice(Call& call);
std::string mute(Call& call);
std::string unmute(Call& call);

// bans.cpp
std::string kick(Call& call);
std::string kickall(Call& call);
std::string spank(Call& call);
std::string spankall(Call& call);
std::string tempban(Call& call);
std::string ban(Call& call);
std::string banall(Call& call);
std::string unban(Call& call);
std::string lastbans(Call& call);
std::string baninfo(Call& call);

// groups.cpp
std::string register_user(Call& call);
std::string makereg(Call& call);
std::string unreg(Call& call);
std::string putgroup(Call& call);
std::string ungroup(Call& call);
std::string mask(Call& call);
std::string unmask(Call& call);
std::string runas(Call& call);
std::string iamgod(Call& call);

// server.cpp
std::string maps(Call& call);
std::string map(Call& call);
std::string maprotate(Call& call);
std::string nextmap(Call& call);
std::string setnextmap(Call& call);
std::string die(Call& call);
std::string restart(Call& call);
std::string reconfig(Call& call);
std::string rebuild(Call& call);

}  // namespace commands
}  // namespace qv
