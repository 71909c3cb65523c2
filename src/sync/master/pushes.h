#pragma once

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>

#include "storage/storage.h"
#include "sync/protocol/events.h"
#include "sync/protocol/heartbeat.h"
#include "sync/protocol/penalty.h"

// Stores what bots push, over HTTPS or the websocket. The caller has authorized the server id.
namespace qv::sync {

class BotConnections;

// Whether one of the texts is too long to be stored.
bool is_oversized(std::initializer_list<std::optional<std::string_view>> texts);

// Throws StorageError.
void store_server_status(Storage& storage, const HeartbeatRequest& heartbeat);

// Stores the chat lines among the events. Store errors are logged. Returns false when the whole
// transaction failed.
bool store_chat_events(Storage& storage, Storage::Id server_id,
                       std::span<const EventPayload> events);

// Store errors are logged: the connected players come again with the next push.
void store_players(Storage& storage, const PlayerSyncBatch& batch);

// Creates the player if the GUID is new. Throws StorageError.
void persist_penalty(Storage& storage, const PenaltySync& penalty);

// Sends a global penalty to every connected bot but the origin; does nothing for a local one.
void forward_penalty(const BotConnections& connections, Storage::Id origin,
                     const PenaltySync& penalty);

}  // namespace qv::sync
