#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "model/alias.h"
#include "model/level.h"
#include "plugins/admin/admin_commands.h"
#include "plugins/commands/call.h"
#include "plugins/commands/durations.h"
#include "plugins/commands/player_search.h"

namespace qv::commands {
namespace {

constexpr std::size_t max_listed_players = 10;
constexpr std::size_t max_aliases = 15;

std::string last_seen(const Client& player) {
    if (player.cid) return "now";
    return player.last_visit ? minute_text(*player.last_visit) : "never";
}

// "@12 Bob, last seen ...", or the slot of a connected player.
std::string describe_presence(const BotContext& bot, const Client& stored) {
    const std::optional<Client> live = bot.clients.get_by_id(stored.id);
    return fmt::format(
        "^2@{} ^7{}^7, {}", stored.id, stored.name,
        live ? fmt::format("online in slot ^2{}^7", *live->cid) : "last seen " + last_seen(stored));
}

// Whoever knows a whole GUID can pose as its owner.
std::string shortened_guid(const std::string& guid) {
    constexpr std::size_t max_shown_characters = 6;
    if (guid.empty()) return "unknown";
    return "..." + guid.substr(guid.size() - std::min(guid.size(), max_shown_characters));
}

}  // namespace

std::string list(Call& call) {
    return names_with_numbers(call.bot.clients.get_all());
}

std::string longlist(Call& call) {
    std::vector<std::string> players;
    for (const Client& player : call.bot.clients.get_all()) {
        players.push_back(fmt::format("{} @{} {}", name_with_number(player), player.id,
                                      player.ip.value_or("no address")));
    }
    return join(players, ", ");
}

std::string admins(Call& call) {
    std::vector<std::string> shown;
    for (const Client& player : call.bot.clients.get_all()) {
        if (player.level() < level::moderator || player.shown_level() == 0) continue;
        shown.push_back(fmt::format("{} (^2{}^7)", name_with_number(player), player.shown_level()));
    }
    return shown.empty() ? "^7No admins online" : "^7Admins: " + join(shown, ", ");
}

std::string regulars(Call& call) {
    std::vector<Client> players = call.bot.clients.get_all();
    std::erase_if(players,
                  [](const Client& player) { return player.shown_level() < level::regular; });
    return players.empty() ? "^7No regulars online" : "^7Regulars: " + names_with_numbers(players);
}

std::string find(Call& call) {
    return name_with_number(call.one_player());
}

std::string lookup(Call& call) {
    const std::string_view query = call.rest();
    std::vector<Client> players = find_stored(call.bot, query);
    if (players.empty()) throw RequestError("^7No player found matching ^3{}", query);
    if (players.size() > max_listed_players) players.resize(max_listed_players);
    std::vector<std::string> found;
    for (const Client& player : players) {
        found.push_back(describe_presence(call.bot, player));
    }
    return join(found, "\n");
}

std::string seen(Call& call) {
    const Client player = call.one_known_player();
    if (player.cid) return fmt::format("^3{} ^7is online", player.display_name());
    return fmt::format("^3{} ^7was last seen: ^2{}", player.display_name(), last_seen(player));
}

std::string aliases(Call& call) {
    const Client player = call.one_known_player();
    std::vector<std::string> names;
    for (const Alias& alias : call.bot.storage.get_aliases(player.id)) {
        if (alias.alias != player.name && names.size() < max_aliases) {
            names.push_back(alias.alias + "^7");
        }
    }
    if (names.empty()) return fmt::format("^3{} ^7has no aliases", player.display_name());
    return fmt::format("^3{} ^7is also known as: {}", player.display_name(), join(names, ", "));
}

std::string clientinfo(Call& call) {
    const Client player = call.one_known_player();
    return fmt::format(
        "^3{} ^7@{}, level ^2{}^7, account {}, address {}\nGUID {}\nFirst seen {}, last seen {}",
        player.display_name(), player.id, player.level(),
        player.auth.empty() ? "none" : player.auth, player.ip.value_or("unknown"),
        shortened_guid(player.guid), minute_text(player.time_add), last_seen(player));
}

std::string poke(Call& call) {
    const Client player = call.one_target();
    call.bot.message(*player.cid,
                     fmt::format("^3{} ^7pokes you: wake up!", call.player.display_name()));
    return fmt::format("^7Poked ^3{}", player.display_name());
}

}  // namespace qv::commands
