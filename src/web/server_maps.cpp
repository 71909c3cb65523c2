#include "web/server_maps.h"

#include <set>

#include "base/log.h"
#include "base/text.h"
#include "model/maps.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

std::vector<ServerMap> stored_maps(const Call& call, Storage::Id server_id) {
    return or_empty(call, [&](Storage& store) { return store.list_server_maps(server_id); });
}

}  // namespace

Json map_overview(const Call& call, Storage::Id server_id) {
    const auto scan =
        or_empty(call, [&](Storage& store) { return store.get_server_map_scan(server_id); });
    Json overview = record::to_value(scan.value_or(ServerMapScanStatus{}));
    overview["maps"] = record::to_value(stored_maps(call, server_id));
    return overview;
}

Json find_missing_maps(const Call& call, Storage::Id server_id,
                       const std::vector<std::string>& wanted,
                       const std::vector<std::string>& reported) {
    std::set<std::string> installed;
    for (const std::string& name : reported) installed.insert(lower(name));
    for (const ServerMap& map : stored_maps(call, server_id)) installed.insert(lower(map.map_name));

    Json missing = Json::array();
    for (const std::string& name : wanted) {
        const std::string key = lower(trim(name));
        if (key.empty() || installed.contains(key)) continue;
        const auto entry =
            or_empty(call, [&](Storage& store) { return store.get_map_repo_entry(key + ".pk3"); });
        missing.push_back({{"map", name},
                           {"repo_filename", entry ? Json(entry->filename) : Json()},
                           {"repo_size", entry ? or_null(entry->size) : Json()}});
    }
    return missing;
}

Response hide_commands(const Call& call, Response response) {
    if (call.is_admin()) return response;
    const auto is_kept = [](int, Json::parse_event_t event, const Json& parsed) {
        return event != Json::parse_event_t::key || parsed != "custom_commands";
    };
    return json(Json::parse(response.body, is_kept), response.status);
}

void record_imported_map(const Call& call, Storage::Id server_id, const std::string& filename) try {
    std::string_view name = filename;
    for (const std::string_view extension : {".pk3", ".PK3"}) {
        while (name.ends_with(extension)) name.remove_suffix(extension.size());
    }
    call.storage().mark_server_map_pending(server_id, name, filename, now());
} catch (const StorageError& error) {
    log::warn("Failed to record the imported map", {{"file", filename}, {"error", error.what()}});
}

}  // namespace qv::web
