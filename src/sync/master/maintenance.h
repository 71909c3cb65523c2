#pragma once

#include <thread>

#include "base/time.h"
#include "storage/storage.h"

// The master's periodic clean-up.
namespace qv::sync {

class Master;

// Marks as offline the online servers that were last seen more than 60 seconds before `at`. Throws
// StorageError.
void sweep_offline_servers(Storage& storage, Time at);

// Removes expired hub action logs, and hub load samples after 7 days. Throws StorageError.
void purge_expired(Master& master, Time at);

// Runs both every 30 seconds until the thread is stopped.
std::jthread start_maintenance(Master& master);

}  // namespace qv::sync
