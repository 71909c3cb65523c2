#include "bot/identify.h"

#include <algorithm>
#include <exception>
#include <optional>

#include "base/log.h"

namespace qv {
namespace {

void merge_info(Client& player, const PlayerInfo& info) {
    player.cid = info.cid;
    player.connected = true;
    player.address = info.address;
    if (auto address = ip_address(info.ip)) player.ip = std::move(address);
    if (!info.name.empty()) {
        player.name = info.name;
        player.current_name = info.name;
    }
    if (!info.authl.empty()) {
        player.auth = info.authl;
        player.authl = info.authl;
        player.is_account_validated = info.is_account_validated;
    }
    if (!info.cg_rgb.empty()) player.armband = info.cg_rgb;
    if (!info.gear.empty()) player.gear = info.gear;
}

// Inserts a new player. If another writer inserted the player first, returns that row.
std::optional<Client> insert(Storage& storage, Client player, const IdentifyOptions& options) {
    try {
        player.id = storage.save_client(player);
        return player;
    } catch (const std::exception& error) {
        try {
            if (auto stored = storage.get_client_by_guid(player.guid)) return stored;
        } catch (const std::exception&) {
            // The insert error is the one to log.
        }
        log::error(options.insert_failed, {{"guid", player.guid}, {"error", error.what()}});
        return std::nullopt;
    }
}

// Nothing when the look-up fails: inserting a row then could duplicate an existing player.
std::optional<Client> find_or_insert(Storage& storage, const Client& reported,
                                     const IdentifyOptions& options) {
    if (reported.guid.empty()) return std::nullopt;
    try {
        if (auto stored = storage.get_client_by_guid(reported.guid)) return stored;
    } catch (const std::exception& error) {
        log::warn(options.lookup_failed, {{"guid", reported.guid}, {"error", error.what()}});
        return std::nullopt;
    }
    return insert(storage, reported, options);
}

// False after a store error; the poller checks again.
bool check_ban(Storage& storage, const Client& player) {
    try {
        return storage.is_banned(player.id);
    } catch (const std::exception& error) {
        log::warn("Ban check failed", {{"id", player.id}, {"error", error.what()}});
        return false;
    }
}

}  // namespace

Client identify(Storage& storage, const PlayerInfo& info, const IdentifyOptions& options) {
    Client reported(info.guid, info.name);
    merge_info(reported, info);

    std::optional<Client> player = find_or_insert(storage, reported, options);
    if (!player) return reported;
    merge_info(*player, info);
    if (options.saves_sighting) save_sighting(storage, *player, options.save_failed);
    player->banned = check_ban(storage, *player);
    return *std::move(player);
}

void save_sighting(Storage& storage, const Client& player, std::string_view save_failed) {
    if (!player.name.empty()) {
        try {
            storage.save_alias(player.id, player.name);
        } catch (const std::exception& error) {
            log::error("Failed to save alias", {{"error", error.what()}});
        }
    }
    try {
        Client reported = player;
        reported.last_visit.reset();  // written when the player leaves
        storage.save_client_sighting(reported);
    } catch (const std::exception& error) {
        log::error(save_failed, {{"error", error.what()}});
    }
}

bool is_already_stored(const Client& player, const PlayerInfo& info) {
    return player.id > 0 && player.guid == info.guid && player.name == info.name &&
           player.ip == ip_address(info.ip);
}

PlayerInfo query_player_info(const BotContext& bot, const std::string& cid) {
    PlayerInfo info =
        read_player_info(cid, bot.rcon.send("dumpuser " + cid, bot.send_options).text);
    if (!info.is_name_ambiguous) return info;
    for (const StatusPlayer& row : read_status(bot.rcon.send("status", bot.send_options).text)) {
        if (row.slot == cid && row.ip() == info.ip) info.name = row.player_name();
    }
    return info;
}

PlayerInfo with_validated_account(PlayerInfo info, const std::optional<Client>& occupant) {
    if (!occupant || !occupant->is_account_validated) return info;
    const bool is_same_player =
        occupant->guid.empty() ? occupant->address == info.address : occupant->guid == info.guid;
    if (is_same_player) {
        info.authl = occupant->auth;
        info.is_account_validated = true;
    }
    return info;
}

bool is_other_player(const Client& player, const PlayerInfo& info) {
    return is_other_player(player, info.guid, ip_address(info.ip));
}

void add_player(const BotContext& bot, const std::string& cid, Client player) {
    const auto previous = bot.clients.get_by_cid(cid);
    // A player without GUID has been identified late.
    const bool is_same_player = previous && !player.guid.empty() &&
                                (previous->guid == player.guid ||
                                 (previous->guid.empty() && previous->address == player.address));
    const auto refresh = [&](Client& live) {
        if (player.id > 0 || live.id <= 0) {
            refresh_record(live, player);
        } else if (!player.address.empty()) {
            // The store did not answer this time, so the rest of its earlier record still holds.
            live.address = player.address;
        }
        live.log_position = std::max(live.log_position, player.log_position);
        live.awaits_reconnect = false;
    };
    // The update fails when the poller has just removed the player as lost in a server crash.
    if (is_same_player && bot.clients.update_same(cid, previous->serial, refresh)) return;
    const auto replaced = bot.clients.disconnect(cid);
    bot.clients.connect(cid, std::move(player));
    if (replaced) save_last_visit(bot.storage, *replaced);
}

void remove_player(const BotContext& bot, const Client& player) {
    const auto is_same = [&](const Client& live) { return live.serial == player.serial; };
    if (const auto removed = bot.clients.disconnect_if(player.cid.value_or(""), is_same)) {
        save_last_visit(bot.storage, *removed);
    }
}

void save_last_visit(Storage& storage, const Client& player) {
    // Many clients connect twice within seconds: the first time is no visit.
    if (player.id <= 0 || player.is_loading) return;
    Client visit;
    visit.id = player.id;
    visit.last_visit = now();
    try {
        storage.save_client_sighting(visit);
    } catch (const std::exception& error) {
        log::error("Failed to save last visit", {{"id", visit.id}, {"error", error.what()}});
    }
}

void merge_changes(Client& live, const PlayerInfo& info) {
    if (!info.gear.empty()) live.gear = info.gear;
    if (!info.cg_rgb.empty()) live.armband = info.cg_rgb;
    if (info.authl.empty() || live.is_account_validated) return;
    live.authl = info.authl;
    live.auth = info.authl;
}

void refresh_record(Client& live, Client record) {
    record.cid = live.cid;
    record.serial = live.serial;
    record.log_position = std::max(record.log_position, live.log_position);
    record.awaits_reconnect = live.awaits_reconnect;
    record.is_loading = live.is_loading;
    record.team = live.team;
    record.score = live.score;
    record.ping = live.ping;
    record.mask_level = live.mask_level;
    record.fleet_bits = live.fleet_bits;
    record.vars = live.vars;
    if (live.is_account_validated) {
        record.auth = live.auth;
        record.authl = live.authl;
        record.is_account_validated = true;
    }
    if (record.address.empty()) record.address = live.address;
    if (!record.gear) record.gear = live.gear;
    if (!record.authl) record.authl = live.authl;
    if (!record.armband) record.armband = live.armband;
    if (!record.current_name && live.current_name) {
        record.current_name = live.current_name;
        record.name = *live.current_name;
    }
    live = std::move(record);
}

}  // namespace qv
