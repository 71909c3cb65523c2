#include "bot/startup_sync.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "bot/identify.h"
#include "parsers/urbanterror/replies.h"

namespace qv {
namespace {

constexpr IdentifyOptions sync_options{"Player sync: get_client_by_guid failed",
                                       "Player sync: failed to save client",
                                       "Player sync: failed to save client auth"};

// The player's userinfo. If the log identifies players, what the table or the log has. Without
// either, what the status row shows: the poller asks for the GUID later. Nothing for the game's own
// bots, for a player without userinfo, and for a row without an address: a lost datagram joined it
// with another, and the next poll adds the player.
std::optional<PlayerInfo> query_row(const BotContext& bot, const StatusPlayer& row) {
    if (row.address == "bot") return std::nullopt;
    const SlotTracker& slots = *bot.clients.slots();
    const std::optional<std::string> ip = ip_address(row.ip());
    const std::optional<std::string> guid = slots.logged_guid(row.slot, ip);
    const PlayerInfo listed{.cid = row.slot,
                            .name = row.player_name(),
                            .guid = guid.value_or(""),
                            .address = row.address,
                            .ip = row.ip()};
    const Client known = bot.player_in_slot(row.slot);
    if (!slots.allows_dumpuser(known)) {
        // The name of another player can forge a row, even before the real one.
        const bool is_corrected_by_log =
            known.guid.empty() && guid && (!guid->empty() || known.ip != ip);
        if (known.serial == 0 || is_corrected_by_log || !slots.still_holds(known)) {
            const bool is_valid = guid || (ip && !listed.name.empty());
            return is_valid ? std::optional(listed) : std::nullopt;
        }
        return PlayerInfo{.cid = row.slot,
                          .name = known.name,
                          .guid = known.guid,
                          .address = known.address,
                          .ip = known.ip.value_or("")};
    }
    try {
        const RconReply reply = bot.rcon.send("dumpuser " + row.slot, bot.send_options);
        if (!reply.answered) throw Error("no answer");
        PlayerInfo info = read_player_info(row.slot, reply.text);
        if (info.address.empty()) return std::nullopt;
        if (info.is_name_ambiguous) info.name = row.player_name();
        return info;
    } catch (const std::exception& error) {
        log::error("Player sync: dumpuser failed", {{"slot", row.slot}, {"error", error.what()}});
    }
    return listed;
}

void register_player(const BotContext& bot, const StatusPlayer& row) {
    const SlotTracker& slots = *bot.clients.slots();
    const std::uint64_t log_position = slots.position();
    const bool has_log_events = log_position > 0;
    Client known = bot.player_in_slot(row.slot);
    std::optional<PlayerInfo> info = query_row(bot, row);
    if (!info) {
        // One of the game's bots may have taken a player's slot.
        if (!has_log_events || !slots.still_holds(known)) remove_player(bot, known);
        return;
    }

    IdentifyOptions options = sync_options;
    if (!known.guid.empty()) {
        // While the log reports every connect, a different GUID from the same address means that
        // the player has changed it. The first one stays.
        const bool keeps_guid = has_log_events ? slots.still_holds(known) : info->guid.empty();
        if (keeps_guid && known.address == info->address) info->guid = known.guid;
        options.saves_sighting = !is_already_stored(known, *info);
    }
    Client player = identify(bot.storage, with_validated_account(*info, known), options);
    player.log_position = log_position;
    // Somebody else may have taken the slot since the query.
    known.log_position = log_position;
    if (!slots.still_holds(known)) return;
    add_player(bot, row.slot, player);
    bot.clients.update(row.slot, [&](Client& live) {
        live.score = row.score;
        live.ping = row.ping;
    });
    log::info("Player sync: registered player",
              {{"slot", row.slot}, {"name", player.name}, {"guid", player.guid}});
}

void remove_absent_players(const BotContext& bot, const std::vector<StatusPlayer>& present) {
    // A line break in a name can forge a row with the player's own address. Only a log and
    // "dumpuser" show whether somebody is in that slot.
    const bool has_log_events = bot.clients.slots()->position() > 0;
    const std::vector<Client> players = bot.clients.get_all();
    for (const Client& player : players) {
        if (std::ranges::find(present, player.cid, &StatusPlayer::slot) != present.end()) continue;
        const bool has_other_slot =
            !has_log_events && std::ranges::count(players, player.address, &Client::address) > 1;
        // A part of the list may have been lost.
        if (has_other_slot ||
            bot.parser.confirm_player(player, bot.send_options) == Presence::left) {
            remove_player(bot, player);
        }
    }
}

bool load_players(const BotContext& bot) {
    try {
        const RconReply reply = bot.rcon.send("status", bot.send_options);
        if (!reply.answered) {
            log::warn("Startup sync: the game server does not answer",
                      {{"hint", "check the address, the port and rcon_password of [server]"}});
            return false;
        }
        const std::vector<StatusPlayer> listed = read_status(reply.text);
        log::info("Startup sync: found players from RCON status", {{"count", listed.size()}});
        update_players(bot, listed, listed);
        return true;
    } catch (const std::exception& error) {
        log::error("Startup sync: RCON status query failed", {{"error", error.what()}});
        return false;
    }
}

void load_teams(const BotContext& bot) {
    const std::vector<Client> known = bot.clients.get_all();
    try {
        const RconReply reply = bot.rcon.send("players", bot.send_options);
        if (!reply.answered) return;
        for (const PlayerTeam& listed : read_player_teams(reply.text)) {
            bot.clients.update(listed.slot, [&](Client& live) {
                // The log may have reported another player or a newer team since the query.
                const auto before = std::ranges::find(known, live.serial, &Client::serial);
                if (before != known.end() && before->team == live.team) live.team = listed.team;
            });
        }
    } catch (const std::exception&) {
        // Repeated at the next poll, or reported by the log when the team changes.
    }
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

bool synchronize(const BotContext& bot, const BotWording& wording) {
    const bool has_players = load_players(bot);
    // The reply may lack players, because each of its datagrams can be lost.
    bot.game.change([](Game& game) { game.lacks_players = true; });
    load_server_info(bot, wording);
    return has_players;
}

void update_players(const BotContext& bot, const std::vector<StatusPlayer>& listed,
                    const std::vector<StatusPlayer>& newcomers) {
    for (const StatusPlayer& row : newcomers) register_player(bot, row);
    remove_absent_players(bot, listed);
    if (!listed.empty()) load_teams(bot);
}

bool refresh_server_info(const BotContext& bot) {
    const RconReply reply = bot.rcon.send("serverinfo", bot.send_options);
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
