#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "base/error.h"
#include "base/time.h"
#include "rcon/rcon_client.h"
#include "storage/storage.h"

// Records which maps a game server has installed.
namespace qv::mapscan {

// A standalone bot stores its maps and its scan status under this server id.
inline constexpr Storage::Id local_server_id = 0;

// A failed scan. The message is the one recorded as the scan status.
class ScanError : public Error {
public:
    using Error::Error;
};

// The map names that the game server reported, or the reason why there are none.
using ScanOutcome = std::variant<std::vector<std::string>, ScanError>;

// Stores the outcome of a scan that began at `scanned_at`, and returns how many maps the server now
// has, those pending a restart included. A failed outcome or a store error leaves the stored maps
// unchanged, is recorded as the scan status and is thrown as ScanError.
std::int64_t finalize_scan(Storage& storage, Storage::Id server_id, Time scanned_at,
                           const ScanOutcome& outcome);

// Scans the game server of a standalone bot. Returns and throws as finalize_scan() does.
std::int64_t scan_local_server(Storage& storage, const RconClient& rcon);

}  // namespace qv::mapscan
