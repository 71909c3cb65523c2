#include "bot/poller.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <iterator>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "bot/identify.h"
#include "bot/startup_sync.h"
#include "plugins/admin/ban_check.h"

namespace qv {
namespace {

constexpr IdentifyOptions promotion{"Poller: get_client_by_guid failed while promoting",
                                    "Poller: failed to promote empty-guid client",
                                    "Poller: failed to save client"};

// The name counts too: without the log, a rename is not reported either.
bool is_same_connection(const StatusPlayer& a, const StatusPlayer& b) {
    return a.slot == b.slot && a.address == b.address && a.name == b.name;
}

// Every step is repeated at a later tick, so its errors are only logged at DEBUG.
void try_step(const std::function<void()>& step) {
    try {
        step();
    } catch (const std::exception& error) {
        log::debug("Poller: step failed", {{"error", error.what()}});
    }
}

}  // namespace

Poller::Poller(const BotContext& bot, std::function<void(Event)> publish)
    : bot_(bot), publish_(std::move(publish)) {
    bot_.send_options.priority = Priority::poll;
}

void Poller::run(const std::stop_token& stop) {
    for (std::uint64_t number = 1; sleep_for(std::chrono::seconds(5), stop); ++number) {
        tick(number, stop);
    }
}

void Poller::tick(std::uint64_t number, const std::stop_token& stop) {
    ++silent_polls_;
    try_step([&] { poll_status(); });
    // While the server loads a map, its name may already stand for its successor.
    if (silent_polls_ > 3) try_step([&] { bot_.rcon.resolve_again(); });
    if (number % 3 == 0) {
        for (const Client& player : bot_.clients.get_all()) {
            if (stop.stop_requested()) return;
            try_step([&] { refresh_player(player); });
        }
    }
    // Until the map is known, the Live page hides the players.
    if (number % 6 == 0 || !bot_.game.get().map_name) {
        try_step([&] { refresh_server_info(bot_); });
    }
}

void Poller::poll_status() {
    // Taken first: the reply says nothing about players who join after the query.
    std::vector<Client> players = bot_.clients.get_all();
    const std::string reply = bot_.rcon.send("status", bot_.send_options).text;
    if (has_status_header(reply)) silent_polls_ = 0;
    const std::vector<StatusPlayer> rows = read_status(reply);
    const bool needs_list =
        bot_.game.read([](const Game& game) { return !game.follows_log || game.lacks_players; });
    if (!needs_list) {
        check_log(rows);
    } else if (has_status_header(reply)) {
        update_listed(rows);
        players = bot_.clients.get_all();
    }
    for (const Client& player : players) {
        const auto row = std::ranges::find(rows, *player.cid, &StatusPlayer::slot);
        if (row != rows.end()) {
            try_step([&] { check_present_player(player, *row); });
        } else if (player.awaits_reconnect && has_status_header(reply)) {
            remove_if_not_reconnected(player);
        }
    }
    kick_players_without_userinfo(rows);
}

bool Poller::is_newcomer(const StatusPlayer& row) const {
    const std::optional<Client> player = bot_.clients.get_by_cid(row.slot);
    // Too long a userinfo cannot be read until the player shortens it.
    if (!player) return row.address != "bot";
    const bool holds_slot = bot_.clients.slots()->still_holds(*player);
    // The log reports who replaces a player identified since it was opened. But a lost datagram may
    // have joined this player's row with another, which gave them the other's address.
    if (player->log_position > 0) {
        return holds_slot && is_other_player(*player, "", ip_address(row.ip()));
    }
    return !holds_slot || std::ranges::none_of(listed_, [&](const StatusPlayer& known) {
        return is_same_connection(row, known);
    });
}

void Poller::update_listed(const std::vector<StatusPlayer>& rows) {
    std::vector<StatusPlayer> newcomers;
    std::ranges::copy_if(rows, std::back_inserter(newcomers),
                         [&](const StatusPlayer& row) { return is_newcomer(row); });
    update_players(bot_, rows, newcomers);
    // The log may have reported the departure of a newcomer before they were added, and a datagram
    // of this or the previous reply may have been lost.
    const bool is_complete = newcomers.empty() && rows.size() == listed_.size();
    bot_.game.change([&](Game& game) { game.lacks_players = !is_complete; });
    listed_ = rows;
}

// Another game server may write the log, or nobody any more. A new player may be missing from it
// for a moment, so it takes two polls in a row.
void Poller::check_log(const std::vector<StatusPlayer>& rows) {
    const auto previous = std::exchange(unlogged_, {});
    for (const StatusPlayer& row : rows) {
        const std::optional<Client> player = bot_.clients.get_by_cid(row.slot);
        const bool is_logged = player && !is_other_player(*player, "", ip_address(row.ip()));
        if (is_logged || row.address == "bot" || row.player_name().empty()) continue;
        const std::pair found(row.slot, row.ip());
        unlogged_.insert(found);
        if (!previous.contains(found)) continue;
        log::warn("The game log does not show who is on the server",
                  {{"hint", "check game_log of [server], and g_log and g_logsync of the game"},
                   {"cid", row.slot},
                   {"player", row.player_name()}});
        return bot_.game.change([](Game& game) { game.lacks_players = true; });
    }
}

void Poller::check_present_player(const Client& player, const StatusPlayer& row) {
    bot_.clients.update_same(*player.cid, player.serial, [&](Client& live) {
        live.score = row.score;
        live.ping = row.ping;
    });
    if (player.id <= 0) {
        // The store failed when the player joined. The promotion triggers the ban check.
        if (player.guid.empty()) return;
        return promote(player, {.cid = *player.cid,
                                .name = player.name,
                                .guid = player.guid,
                                .ip = player.ip.value_or("")});
    }
    // Another bot with the same database may have changed the level.
    if (const auto stored = bot_.storage.get_client(player.id)) {
        bot_.clients.update_same(*player.cid, player.serial, [&](Client& live) {
            if (live.group_bits == player.group_bits) live.group_bits = stored->group_bits;
        });
    }
    const bool is_banned = bot_.storage.is_banned(player.id);
    if (is_banned != player.banned) {
        bot_.clients.update_same(*player.cid, player.serial,
                                 [&](Client& live) { live.banned = is_banned; });
        // Whoever is storing a ban just now also kicks the player, and reports the outcome.
        return;
    }
    // The table can still have a banned player whose slot is someone else's by now.
    if (is_banned && is_same_player(row, player)) {
        kick_banned_player(bot_.queued(Priority::penalty).confirming(), player);
    }
}

// A server that crashed logs a map start, but no disconnect for the players that it lost.
void Poller::remove_if_not_reconnected(const Client& player) {
    const auto removed = bot_.clients.disconnect_if(*player.cid, [&](const Client& live) {
        return live.serial == player.serial && live.awaits_reconnect;
    });
    if (!removed) return;
    log::info("Poller: removed a player who did not reconnect after the map start",
              {{"cid", *player.cid}, {"name", player.name}});
    save_last_visit(bot_.storage, *removed);
}

// A client can send so much userinfo that the server has no space for its own "ip" key. The log
// then reports a disconnect, but the player stays, without a name and unseen by the ban check. A
// slot that was just left looks the same for two seconds, so it takes two polls in a row. The
// event handler has not seen an invalid userinfo that was logged before the bot's start.
void Poller::kick_players_without_userinfo(const std::vector<StatusPlayer>& rows) {
    const auto previous = std::exchange(without_userinfo_, {});
    for (const StatusPlayer& row : rows) {
        Client player = bot_.player_in_slot(row.slot);
        // An honest player without a name has an address in the table, from the userinfo.
        const bool has_userinfo = !row.player_name().empty() || !player.address.empty();
        const bool is_valid = has_userinfo && !bot_.clients.slots()->has_invalid_userinfo(row.slot);
        if (row.address == "bot" || is_valid) continue;
        player.log_position = bot_.clients.slots()->position();
        const std::pair found(row.slot, row.ip());
        without_userinfo_.insert(found);
        if (!previous.contains(found)) continue;
        BotContext bot = bot_.queued(Priority::penalty);
        bot.send_options.precondition = [slots = bot_.clients.slots(), player] {
            return slots->still_holds(player);
        };
        bot.kick(player, "Invalid userinfo: the player cannot be identified");
    }
}

void Poller::refresh_player(const Client& player) {
    // The event handler updates the players whom the log identifies.
    PlayerInfo info{.cid = *player.cid, .authl = player.authl.value_or("")};
    if (bot_.clients.slots()->allows_dumpuser(player)) info = query_player_info(bot_, *player.cid);
    if (is_other_player(player, info)) return;
    if (player.guid.empty() && !info.guid.empty()) promote(player, info);

    Client sighting;
    bot_.clients.update_same(*player.cid, player.serial, [&](Client& live) {
        merge_changes(live, info);
        if (!info.name.empty()) live.current_name = info.name;
        if (info.authl.empty()) return;
        sighting.id = live.id;
        sighting.name = live.name;
        sighting.auth = live.auth;
    });
    if (sighting.id > 0) bot_.storage.save_client_sighting(sighting);
}

void Poller::promote(const Client& player, const PlayerInfo& info) {
    const std::optional<Client> occupant = bot_.clients.get_by_cid(*player.cid);
    if (!occupant || occupant->serial != player.serial) return;
    const Client record = identify(bot_.storage, with_validated_account(info, occupant), promotion);
    bool is_promoted = false;
    bot_.clients.update_same(*player.cid, player.serial, [&](Client& live) {
        // The first GUID reported for a connection is final, even if it cannot be stored yet.
        if (live.guid.empty()) live.guid = info.guid;
        is_promoted = record.id > 0 && live.id <= 0 && live.guid == info.guid;
        if (is_promoted) refresh_record(live, record);
    });
    if (!is_promoted) return;
    log::info("Poller: promoted late-guid client to DB",
              {{"cid", *player.cid}, {"id", record.id}, {"guid", record.guid}});
    // The plugins, above all the ban check, have not seen this record yet.
    publish_(bot_.event_registry.make("EVT_CLIENT_AUTH", Empty{}, slot_number(*player.cid)));
}

}  // namespace qv
