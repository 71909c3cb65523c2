#pragma once

#include <string>
#include <vector>

#include "web/call.h"

// What the map routes of a standalone bot and of a managed server have in common. Store errors are
// logged and count as "nothing stored".
namespace qv::web {

struct MissingMapsBody {
    std::vector<std::string> maps;

    QV_RECORD(MissingMapsBody,
              QV_FIELD(maps));
};

struct ImportMapBody {
    std::string filename;

    QV_RECORD(ImportMapBody,
              QV_FIELD(filename));
};

// An object with the server's stored "maps" and the fields of its last scan status.
Json map_overview(const Call& call, Storage::Id server_id);

// A list with {"map", "repo_filename", "repo_size"} for each wanted map that is neither among the
// reported nor among the stored ones. Names are compared trimmed and in lower case.
Json find_missing_maps(const Call& call, Storage::Id server_id,
                       const std::vector<std::string>& wanted,
                       const std::vector<std::string>& reported);

// The response without the console commands of its map configurations, which can contain passwords,
// unless the caller is an administrator.
Response hide_commands(const Call& call, Response response);

// Stores the map of a downloaded archive as pending a restart of the game server.
void record_imported_map(const Call& call, Storage::Id server_id, const std::string& filename);

}  // namespace qv::web
