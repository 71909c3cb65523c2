#include "sync/master/pushes.h"

#include "base/log.h"
#include "base/text.h"
#include "model/pushed.h"
#include "sync/master/handlers.h"
#include "sync/protocol/message.h"

namespace qv::sync {
namespace {

// Bots send the number of an event's type. Types other than the built-in ones may carry chat.
bool is_known_other_event(std::string_view event_type) {
    constexpr int built_in_types = 56;
    constexpr int first_chat_type = 9;  // EVT_CLIENT_SAY
    constexpr int last_chat_type = 12;  // EVT_CLIENT_PRIVATE_SAY
    const int type = parse_number<int>(event_type).value_or(0);
    return type >= 1 && type <= built_in_types && (type < first_chat_type || type > last_chat_type);
}

std::optional<std::string> chat_text_from_event(const Json& data) {
    for (const std::string_view key : {"Text", "message", "text"}) {
        if (auto text = text_at(data, key)) return text;
    }
    return std::nullopt;
}

std::optional<PushedChatLine> chat_line(Storage::Id server_id, const EventPayload& event) {
    if (!event.client_id || is_known_other_event(event.event_type)) return std::nullopt;
    auto text = chat_text_from_event(event.data);
    auto guid = text_at(event.data, "guid");
    if (!text || guid == "") return std::nullopt;
    return PushedChatLine{.message = {.client_id = *event.client_id,
                                      .client_name = text_at(event.data, "name").value_or(""),
                                      .channel = "all",
                                      .message = *std::move(text),
                                      .time_add = event.timestamp,
                                      .server_id = server_id},
                          .guid = std::move(guid)};
}

std::vector<PushedPlayer> players_to_store(const PlayerSyncBatch& batch) {
    constexpr std::size_t max_players = 256;
    std::vector<PushedPlayer> players;
    std::size_t skipped = 0;
    for (const PlayerSync& player : batch.players) {
        if (player.guid.empty()) continue;  // all such players would share one row
        if (players.size() == max_players ||
            is_oversized({player.guid, player.name, player.ip, player.auth})) {
            ++skipped;
            continue;
        }
        players.push_back({player.guid, player.name, player.ip, player.auth, player.group_bits});
    }
    if (skipped > 0) {
        log::warn("Skipping pushed players: too many, or text too long",
                  {{"server_id", batch.server_id}, {"count", skipped}});
    }
    return players;
}

// nullopt also when the result is outside the range of Time.
std::optional<Time> expiry_of(const PenaltySync& penalty) {
    if (!penalty.duration) return std::nullopt;
    Time::rep ticks = 0;
    if (__builtin_mul_overflow(*penalty.duration, Time::period::den, &ticks) ||
        __builtin_add_overflow(ticks, penalty.timestamp.time_since_epoch().count(), &ticks)) {
        return std::nullopt;
    }
    return Time(Time::duration(ticks));
}

}  // namespace

// A line of the game's log has less than 1 KiB, which repair_utf8() can triple.
bool is_oversized(std::initializer_list<std::optional<std::string_view>> texts) {
    constexpr std::size_t max_bytes = 4096;
    return std::ranges::any_of(texts,
                               [](const auto& text) { return text && text->size() > max_bytes; });
}

void store_server_status(Storage& storage, const HeartbeatRequest& heartbeat) {
    if (is_oversized({heartbeat.status, heartbeat.current_map})) {
        log::warn("Skipping server status: text too long", {{"server_id", heartbeat.server_id}});
        return;
    }
    storage.update_server_status(heartbeat.server_id, heartbeat.status, heartbeat.current_map,
                                 internal::clamp_to_signed(heartbeat.player_count),
                                 internal::clamp_to_signed(heartbeat.max_clients));
}

bool store_chat_events(Storage& storage, Storage::Id server_id,
                       std::span<const EventPayload> events) {
    std::vector<PushedChatLine> lines;
    for (const EventPayload& event : events) {
        if (auto line = chat_line(server_id, event)) lines.push_back(*std::move(line));
    }
    const std::size_t skipped = std::erase_if(lines, [](const PushedChatLine& line) {
        return is_oversized({line.guid, line.message.client_name, line.message.message});
    });
    if (skipped > 0) {
        log::warn("Skipping chat lines: text too long",
                  {{"server_id", server_id}, {"count", skipped}});
    }
    if (lines.empty()) return true;
    try {
        for (const PushFailure& failure : storage.save_pushed_chat(lines)) {
            log::debug("Failed to persist chat event (non-fatal)", {{"error", failure.error}});
        }
    } catch (const StorageError& error) {
        log::warn("Failed to persist event batch",
                  {{"server_id", server_id}, {"error", error.what()}});
        return false;
    }
    return true;
}

void store_players(Storage& storage, const PlayerSyncBatch& batch) {
    const std::vector<PushedPlayer> players = players_to_store(batch);
    if (players.empty()) return;
    try {
        for (const PushFailure& failure : storage.save_pushed_players(batch.server_id, players)) {
            log::debug("Failed to update client on master",
                       {{"guid", failure.guid}, {"error", failure.error}});
        }
    } catch (const StorageError& error) {
        log::warn("Failed to persist player sync",
                  {{"server_id", batch.server_id}, {"error", error.what()}});
    }
}

void persist_penalty(Storage& storage, const PenaltySync& pushed) {
    if (is_oversized({pushed.client_guid, pushed.client_name, pushed.reason})) {
        log::warn("Skipping pushed penalty: text too long", {{"server_id", pushed.server_id}});
        return;
    }
    Penalty penalty;
    penalty.client_id = storage.ensure_client(pushed.client_guid, pushed.client_name);
    try {
        storage.record_server_client(pushed.server_id, pushed.client_guid, pushed.client_name,
                                     std::nullopt, std::nullopt);
    } catch (const StorageError& error) {
        log::debug("Failed to record per-server client seen",
                   {{"guid", pushed.client_guid}, {"error", error.what()}});
    }
    penalty.penalty_type =
        record::from_word<PenaltyType>(pushed.penalty_type).value_or(PenaltyType::Warning);
    penalty.duration = pushed.duration;
    penalty.reason = pushed.reason;
    penalty.time_add = penalty.time_edit = pushed.timestamp;
    penalty.time_expire = expiry_of(pushed);
    penalty.server_id = pushed.server_id;
    storage.save_penalty(penalty);
}

void forward_penalty(const BotConnections& connections, Storage::Id origin,
                     const PenaltySync& penalty) {
    if (penalty.scope != PenaltyScope::Global) return;
    connections.send_to_others(origin, message::GlobalPenalty{penalty});
}

}  // namespace qv::sync
