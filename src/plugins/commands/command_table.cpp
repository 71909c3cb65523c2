#include <algorithm>

#include "model/level.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/command.h"
#include "plugins/poweradminurt/match_commands.h"

namespace qv {
namespace {

using namespace level;
using namespace commands;

constexpr std::string_view adm = "admin";
constexpr std::string_view urt = "poweradminurt";

// clang-format off
constexpr Command table[] = {
    {"!help", guest, "Display available commands for your level", adm, help},
    {"!leveltest [player]", guest, "Show your own or another player's admin level", adm, leveltest},
    {"!time", guest, "Show the current server time", adm, time},
    {"!register", guest, "Register yourself as a user", adm, register_user},
    {"!regme", guest, "Register yourself as a user (alias)", adm, register_user},
    {"!qv", guest, "Show bot version information", adm, version_info},
    {"!regulars", user, "List the regular players online", adm, regulars},
    {"!rules", guest, "Show the server rules", adm, rules},
    {"!status", moderator, "Show the server and bot status", adm, status},
    {"!lookup <player>", moderator, "Search stored players by name or GUID", adm, lookup},
    {"!list", moderator, "List connected players with their slots", adm, list},
    {"!admins", moderator, "List the admins online", adm, admins},
    {"!warn <player> [reason]", moderator, "Warn a player", adm, warn},
    {"!kick <player> [reason]", moderator, "Kick a player", adm, kick},
    {"!find <player>", moderator, "Find a connected player by partial name", adm, find},
    {"!seen <player>", moderator, "Show when a player was last seen", adm, seen},
    {"!aliases <player>", moderator, "List a player's known aliases", adm, aliases},
    {"!poke <player>", moderator, "Poke a player with a private message", adm, poke},
    {"!warns <player>", moderator, "List a player's active warnings", adm, warns},
    {"!warntest <reason>", moderator, "Preview a warning message", adm, warntest},
    {"!warnremove <player>", moderator, "Remove a player's latest warning", adm, warnremove},
    {"!warninfo <player>", moderator, "Show how many warnings a player has", adm, warninfo},
    {"!spank <player> [reason]", moderator, "Slap/spank a player (kick with message)", adm, spank},
    {"!notice <player> <text>", moderator, "Add a notice to a player's record", adm, notice},
    {"!clear <player>", moderator, "Clear a player's warnings", adm, warnclear},
    {"!mute <player> [duration_secs]", admin, "Mute a player (default 600 seconds)", adm, mute},
    {"!unmute <player>", admin, "Unmute a player", adm, unmute},
    {"!tempban <player> [duration] [reason]", admin, "Temporarily ban a player", adm, tempban},
    {"!lastbans [count]", admin, "List the latest bans", adm, lastbans},
    {"!baninfo <player>", admin, "Show a player's active bans", adm, baninfo},
    {"!spam <keyword>", admin, "Send a predefined spam message", adm, spam},
    {"!spams", admin, "List the predefined spam messages", adm, spams},
    {"!clientinfo <player>", admin, "Show a player's stored details", adm, clientinfo},
    {"!ban <player> [reason]", senior_admin, "Permanently ban a player", adm, ban},
    {"!unban <player>", senior_admin, "Unban a player", adm, unban},
    {"!permban <player> [reason]", senior_admin, "Permanently ban a player (alias)", adm, ban},
    {"!say <message>", senior_admin, "Send a public message as the bot", adm, say},
    {"!longlist", senior_admin, "List connected players with IDs and IP addresses", adm, longlist},
    {"!scream <message>", senior_admin, "Send a big text message", adm, scream},
    {"!warnclear <player>", senior_admin, "Clear all of a player's warnings", adm, warnclear},
    {"!kickall", senior_admin, "Kick all non-admin players", adm, kickall},
    {"!banall [reason]", senior_admin, "Ban all non-admin players", adm, banall},
    {"!spankall [reason]", senior_admin, "Spank all non-admin players", adm, spankall},
    {"!mask <player> <level>", senior_admin, "Mask a player's admin level", adm, mask},
    {"!unmask <player>", senior_admin, "Remove a player's level mask", adm, unmask},
    {"!makereg <player>", senior_admin, "Add a player to the regulars", adm, makereg},
    {"!unreg <player>", senior_admin, "Remove a player from the regulars", adm, unreg},
    {"!setnextmap <map>", senior_admin, "Set the next map", adm, setnextmap},
    {"!putgroup <player> <group>", super_admin, "Add a player to an admin group", adm, putgroup},
    {"!ungroup <player> <group>", super_admin, "Remove a player from an admin group", adm, ungroup},
    {"!maprotate", super_admin, "Skip to the next map in the cycle", adm, maprotate},
    {"!maps", super_admin, "List the available maps", adm, maps},
    {"!nextmap", super_admin, "Show the next map", adm, nextmap},
    {"!map <mapname>", super_admin, "Change the map", adm, map},
    {"!die", super_admin, "Shut down the bot", adm, die},
    {"!restart", super_admin, "Restart the bot", adm, restart},
    {"!reconfig", super_admin, "Reload the configuration", adm, reconfig},
    {"!rebuild", super_admin, "Rebuild the list of connected players", adm, rebuild},
    {"!runas <player> <command>", super_admin, "Run a command as another player", adm, runas},
    {"!iamgod", super_admin, "Claim super admin (first use only)", adm, iamgod, true},
    {"!balance", moderator, "Balance the teams", urt, balance},
    {"!teams", moderator, "Even out the team sizes", urt, teams},
    {"!swap <player1> <player2>", moderator, "Swap two players between teams", urt, swap},
    {"!force <player> <red|blue|spec|free>", moderator, "Move a player to a team", urt, force},
    {"!nuke <player>", moderator, "Nuke (slap) a player", urt, nuke},
    {"!slap <player>", moderator, "Slap a player", urt, slap},
    {"!veto", moderator, "Cancel the current vote", urt, veto},
    {"!forcevote <yes|no>", admin, "Force pass or fail the current vote", urt, forcevote},
    {"!shuffleteams", admin, "Shuffle the teams", urt, shuffleteams},
    {"!ident <player>", moderator, "Show player identity info (auth, IP)", urt, ident},
    {"!gear <gear_string>", senior_admin, "Set the forbidden gear (0 for none)", urt, gear},
    {"!muteall", admin, "Toggle global mute", urt, muteall},
    {"!stats", guest, "Show your kills and deaths", "stats"},
    {"!topstats", guest, "Show the players with the most kills", "stats"},
    {"!xlrstats", guest, "Show your XLR skill rating and stats", "xlrstats"},
    {"!xlrtopstats", guest, "Show the players with the highest skill", "xlrstats"},
    {"!discord", guest, "Show Discord server link (customizable)", "customcommands"},
    {"!login <password>", moderator, "Authenticate as admin", "login"},
    {"!follow <player>", moderator, "Get notifications about a player's activity", "follow"},
    {"!unfollow <player>", moderator, "Stop following a player", "follow"},
};
// clang-format on

}  // namespace

std::span<const Command> all_commands() {
    return table;
}

const Command* find_command(std::string_view name) {
    const auto command = std::ranges::find(table, name, &Command::name);
    return command == std::end(table) ? nullptr : &*command;
}

std::string_view level_title(std::uint32_t level) {
    if (level >= super_admin) return "Super Admin";
    if (level >= senior_admin) return "Senior Admin";
    if (level >= admin) return "Admin";
    if (level >= moderator) return "Mod";
    return level == guest ? "Guest" : "User";
}

}  // namespace qv
