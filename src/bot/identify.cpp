#include "bot/identify.h"

#include <exception>
#include <optional>

#include "base/log.h"

namespace qv {
namespace {

void lay_over(Client& player, const PlayerInfo& answer) {
    player.cid = answer.cid;
    player.connected = true;
    if (auto address = ip_address(answer.ip)) player.ip = std::move(address);
    if (!answer.name.empty()) {
        player.name = answer.name;
        player.current_name = answer.name;
    }
    if (!answer.authl.empty()) {
        player.auth = answer.authl;
        player.authl = answer.authl;
    }
    if (!answer.cg_rgb.empty()) player.armband = answer.cg_rgb;
    if (!answer.gear.empty()) player.gear = answer.gear;
}

// Stores a player whom nobody knew. Another writer may have been quicker; his row is taken then.
std::optional<Client> insert(Storage& storage, Client player, const IdentifyWords& words) {
    try {
        player.id = storage.save_client(player);
        return player;
    } catch (const std::exception& error) {
        try {
            if (auto stored = storage.get_client_by_guid(player.guid)) return stored;
        } catch (const std::exception&) {
            // The first failure says more.
        }
        log::error(words.insert_failed, {{"guid", player.guid}, {"error", error.what()}});
        return std::nullopt;
    }
}

// The stored record, whole. Nothing when the store fails: to insert a row then would make a second
// one for a player who has one.
std::optional<Client> find_or_insert(Storage& storage, const Client& seen,
                                     const IdentifyWords& words) {
    if (seen.guid.empty()) return std::nullopt;
    try {
        if (auto stored = storage.get_client_by_guid(seen.guid)) return stored;
    } catch (const std::exception& error) {
        log::warn(words.lookup_failed, {{"guid", seen.guid}, {"error", error.what()}});
        return std::nullopt;
    }
    return insert(storage, seen, words);
}

void save_what_was_seen(Storage& storage, const Client& player, const IdentifyWords& words) {
    if (!player.name.empty()) {
        try {
            storage.save_alias(player.id, player.name);
        } catch (const std::exception& error) {
            log::error("Failed to save alias", {{"error", error.what()}});
        }
    }
    try {
        Client seen = player;
        seen.last_visit.reset();  // written when he leaves
        storage.save_client_sighting(seen);
    } catch (const std::exception& error) {
        log::error(words.save_failed, {{"error", error.what()}});
    }
}

}  // namespace

Client identify(Storage& storage, const PlayerInfo& answer, const IdentifyWords& words) {
    Client seen(answer.guid, answer.name);
    lay_over(seen, answer);

    std::optional<Client> player = find_or_insert(storage, seen, words);
    if (!player) return seen;
    lay_over(*player, answer);
    save_what_was_seen(storage, *player, words);
    return *std::move(player);
}

bool is_someone_else(const Client& player, const PlayerInfo& answer) {
    // A long line of the log may end within the GUID.
    const bool has_other_guid =
        !answer.guid.empty() && !player.guid.empty() && !player.guid.starts_with(answer.guid);
    const auto address = ip_address(answer.ip);
    return has_other_guid || (address && player.ip && address != player.ip);
}

void player_entered(const BotContext& bot, const std::string& cid, Client player) {
    const auto before = bot.clients.get_by_cid(cid);
    if (before && !player.guid.empty() && before->guid == player.guid) {
        bot.clients.update_same(cid, before->serial,
                                [&](Client& live) { renew_record(live, std::move(player)); });
    } else {
        if (before) player_left(bot, cid);
        bot.clients.connect(cid, std::move(player));
    }
}

void player_left(const BotContext& bot, std::string_view cid) {
    const auto player = bot.clients.disconnect(cid);
    if (!player || player->id <= 0) return;
    Client visit;
    visit.id = player->id;
    visit.last_visit = now();
    try {
        bot.storage.save_client_sighting(visit);
    } catch (const std::exception& error) {
        log::error("Failed to save last visit", {{"id", visit.id}, {"error", error.what()}});
    }
}

void renew_record(Client& live, Client record) {
    record.cid = live.cid;
    record.serial = live.serial;
    record.team = live.team;
    record.score = live.score;
    record.ping = live.ping;
    record.mask_level = live.mask_level;
    record.fleet_bits = live.fleet_bits;
    record.vars = live.vars;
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
