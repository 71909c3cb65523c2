#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "model/fleet.h"
#include "storage/storage.h"
#include "sync/protocol/server_config.h"

// The configuration that the master stores for each of its bots.
namespace qv::sync {

class Master;

// nullopt when the server has none yet. Throws record::ReadError when the text cannot be read.
std::optional<ServerConfigPayload> stored_config(const GameServer& server);

// The same, but a text that cannot be read counts as none.
std::optional<ServerConfigPayload> readable_config(const GameServer& server);

// Gets the server's current row and returns the new configuration, or nullopt to keep the stored
// one. It may also change other columns, such as address and port. It must not call the store, and
// may be called more than once.
using ConfigChange = std::function<std::optional<ServerConfigPayload>(GameServer& server)>;

// Applies the change in one transaction, so that concurrent changes are all kept. A new
// configuration raises the version by one and is pushed to the bot if that is connected; a failed
// push is only logged. `master` is null outside master mode.
//
// Returns the version afterwards, or nullopt when there is no such server. Throws StorageError and
// whatever `change` throws; nothing is stored then.
std::optional<std::int64_t> change_server_config(Storage& storage, Master* master,
                                                 Storage::Id server_id, const ConfigChange& change);

// Replaces the whole configuration and copies its address and port to the server's row. Returns and
// throws as change_server_config() does.
std::optional<std::int64_t> persist_server_config(Storage& storage, Master* master,
                                                  Storage::Id server_id,
                                                  const ServerConfigPayload& config);

}  // namespace qv::sync
