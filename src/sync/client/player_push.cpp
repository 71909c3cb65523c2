#include "sync/client/player_push.h"

#include "base/log.h"
#include "model/level.h"
#include "model/pushed.h"
#include "record/json.h"
#include "sync/client/payloads.h"

namespace qv::sync {
namespace {

// Returns whether the master accepted the players.
bool post_players(const MasterHttp& master, const PlayerSyncBatch& batch,
                  const std::stop_token& stop) try {
    const auto response = master.post("players", record::to_json(batch), stop);
    if (!response.ok()) log::warn("Master refused the player list", {{"status", response.status}});
    return response.ok();
} catch (const net::HttpError& error) {
    log::debug("Player sync push failed (will retry next tick)", {{"error", error.what()}});
    return false;
}

// Without name and address: the master may have newer ones, and keeps them.
PlayerSync rights_only(const std::string& guid, std::uint64_t group_bits) {
    return {.guid = guid, .name = "", .group_bits = group_bits};
}

}  // namespace

void push_players(const MasterHttp& master, std::int64_t server_id, const BotContext& bot,
                  const std::stop_token& stop) try {
    PlayerSyncBatch batch{server_id, player_payloads(bot.clients)};
    // The player table can lag behind the store, and an outdated level would count as a change.
    for (PlayerSync& player : batch.players) {
        if (const auto stored = bot.storage.get_client_by_guid(player.guid)) {
            player.group_bits = stored->group_bits;
        }
    }
    if (!batch.players.empty()) post_players(master, batch, stop);
} catch (const StorageError& error) {
    log::warn("Failed to read the players to push", {{"error", error.what()}});
}

void push_changed_rights(const MasterHttp& master, std::int64_t server_id, Storage& storage,
                         const std::stop_token& stop) try {
    const std::vector<PushedPlayer> changed = storage.get_unpushed_rights();
    PlayerSyncBatch batch{server_id, {}};
    for (const PushedPlayer& player : changed) {
        batch.players.push_back(rights_only(player.guid, player.group_bits.value_or(0)));
    }
    if (!changed.empty() && post_players(master, batch, stop)) storage.mark_rights_pushed(changed);
} catch (const StorageError& error) {
    log::warn("Failed to push changed levels", {{"error", error.what()}});
}

bool repeat_stored_rights(const MasterHttp& master, std::int64_t server_id, Storage& storage,
                          const std::vector<EffectivePermission>& fleet,
                          const std::stop_token& stop) try {
    PlayerSyncBatch batch{server_id, {}};
    for (const auto& [guid, fleet_bits] : fleet) {
        if (level_of_bits(fleet_bits) <= level::user) continue;
        const auto stored = storage.get_client_by_guid(guid);
        if (!stored || stored->group_bits > fleet_bits) continue;
        batch.players.push_back(rights_only(guid, stored->group_bits));
        if (batch.players.size() < max_pushed_players) continue;
        if (!post_players(master, batch, stop)) return false;
        batch.players.clear();
    }
    return batch.players.empty() || post_players(master, batch, stop);
} catch (const StorageError& error) {
    log::warn("Failed to push stored levels", {{"error", error.what()}});
    return false;
}

}  // namespace qv::sync
