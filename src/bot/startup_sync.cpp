#include "bot/startup_sync.h"

#include <algorithm>
#include <exception>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "bot/identify.h"
#include "parsers/urbanterror/replies.h"

namespace qv {
namespace {

constexpr IdentifyWords sync_words{"Startup sync: get_client_by_guid failed",
                                   "Startup sync: failed to save client",
                                   "Startup sync: failed to save client auth"};

void add_player(const BotContext& bot, const StatusPlayer& row) {
    PlayerInfo answer;
    try {
        answer = read_player_info(row.slot, bot.rcon.send("dumpuser " + row.slot).text);
    } catch (const std::exception& error) {
        log::error("Startup sync: dumpuser failed", {{"slot", row.slot}, {"error", error.what()}});
        return;
    }
    if (answer.guid.empty()) return;

    const Client player = identify(bot.storage, answer, sync_words);
    player_entered(bot, row.slot, player);
    bot.clients.update(row.slot, [&](Client& live) {
        live.score = row.score;
        live.ping = row.ping;
    });
    log::info("Startup sync: registered player",
              {{"slot", row.slot}, {"name", player.name}, {"guid", player.guid}});
}

// The server names no one in a slot that the table holds.
bool is_gone(const BotContext& bot, const std::string& cid) {
    const RconReply reply = bot.rcon.send("dumpuser " + cid);
    return reply.answered && read_player_info(cid, reply.text).name.empty();
}

void remove_the_gone(const BotContext& bot, const std::vector<StatusPlayer>& present) {
    for (const Client& player : bot.clients.get_all()) {
        const std::string cid = player.cid.value_or("");
        if (std::ranges::find(present, cid, &StatusPlayer::slot) != present.end()) continue;
        if (is_gone(bot, cid)) player_left(bot, cid);
    }
}

void load_players(const BotContext& bot) {
    std::vector<StatusPlayer> present;
    try {
        const RconReply reply = bot.rcon.send("status");
        if (!reply.answered) {
            log::warn("Startup sync: the game server does not answer",
                      {{"hint", "check the address, the port and rcon_password of [server]"}});
            return;
        }
        present = read_status(reply.text);
        remove_the_gone(bot, present);
    } catch (const std::exception& error) {
        log::error("Startup sync: RCON status query failed", {{"error", error.what()}});
        return;
    }
    log::info("Startup sync: found players from RCON status", {{"count", present.size()}});
    for (const StatusPlayer& row : present) add_player(bot, row);
}

void load_teams(const BotContext& bot) {
    try {
        const RconReply reply = bot.rcon.send("players");
        if (!reply.answered) return;
        for (const PlayerTeam& player : read_player_teams(reply.text)) {
            bot.clients.update(player.slot, [&](Client& found) { found.team = player.team; });
        }
    } catch (const std::exception&) {
        return;  // sides are told again with the next change
    }
    log::info("Startup sync: player teams loaded");
}

void load_server_info(const BotContext& bot, const BotWording& wording) {
    try {
        if (!refresh_server_info(bot)) throw Error("no answer");
    } catch (const std::exception& error) {
        if (!wording.server_info_failed.empty()) {
            log::warn(wording.server_info_failed, {{"error", error.what()}});
        }
        return;
    }
    const Game game = bot.game.get();
    log::info("Startup sync: serverinfo loaded",
              {{"map", game.map_name.value_or("")}, {"max_clients", game.max_clients.value_or(0)}});
}

}  // namespace

void synchronise(const BotContext& bot, const BotWording& wording) {
    load_players(bot);
    load_teams(bot);
    load_server_info(bot, wording);
}

bool refresh_server_info(const BotContext& bot) {
    const RconReply reply = bot.rcon.send("serverinfo");
    if (!reply.answered) return false;
    auto variables = read_server_info(reply.text);
    const auto value = [&](const char* name) -> std::optional<std::string> {
        const auto found = variables.find(name);
        if (found == variables.end()) return std::nullopt;
        return found->second;
    };
    bot.game.change([&](Game& game) {
        game.hostname = value("sv_hostname");
        game.max_clients = parse_number<std::uint32_t>(value("sv_maxclients").value_or(""));
        if (auto type = value("g_gametype")) game.game_type = std::move(type);
        if (auto map = value("mapname")) game.map_name = std::move(map);
        game.server_info = std::move(variables);
    });
    return true;
}

}  // namespace qv
