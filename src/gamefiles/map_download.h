#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "sync/protocol/response.h"

namespace qv {
struct BotContext;
}

namespace qv::gamefiles {

struct MapDownload {
    std::string url;  // https, or http to a loopback host
    std::string filename;
    // URLs whose hosts may serve the archive, also after a redirect. Empty: any host.
    std::vector<std::string> allowed_hosts = {};

    // The archive goes into the first writable one of: `download_dir`, the directory of `game_log`,
    // and "q3ut4" below the game server's `fs_homepath` and `fs_basepath`.
    std::optional<std::string> download_dir = {};
    std::optional<std::string> game_log = {};
    const BotContext* bot = nullptr;  // null: the game server is not asked

    std::uint64_t size_limit = 256 * 1024 * 1024;
};

// Downloads a ".pk3" archive into the game server's map directory; waits up to five minutes. An
// existing file is never replaced. Throws Error with a message for the administrator, and leaves no
// file behind then.
sync::response::MapDownloaded download_map_pk3(const MapDownload& download,
                                               const std::stop_token& stop = {});

}  // namespace qv::gamefiles
