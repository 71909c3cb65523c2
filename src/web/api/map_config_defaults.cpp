#include "base/log.h"
#include "model/fleet.h"
#include "model/maps.h"
#include "sync/master/master.h"
#include "web/route.h"
#include "web/wait_limiter.h"

namespace qv::web {
namespace {

struct PropagateBody {
    bool overwrite_user_edits = false;

    QV_RECORD(PropagateBody,
              QV_FIELD(overwrite_user_edits).defaulted());
};

struct BotCounts {
    std::uint32_t sent = 0;     // answered, also with an error
    std::uint32_t skipped = 0;  // did not answer
    std::uint32_t failed = 0;   // those of `sent` that answered with an error
};

MapConfigDefault stored_default(const Call& call, std::string_view map_name) {
    return or_404(call.storage().get_map_config_default(map_name), "Default not found");
}

MapConfig seeded_config(const MapConfigDefault& settings) {
    auto config = record::from_value<MapConfig>(record::to_value(settings));
    config.source = "default_seed";
    config.created_at = config.updated_at = now();
    return config;
}

// Returns whether the record was written.
bool propagate_locally(const Call& call, MapConfig config, bool overwrite_user_edits) {
    Storage& storage = call.storage();
    try {
        if (const auto existing = storage.get_map_config(config.map_name)) {
            if (existing->source == "user" && !overwrite_user_edits) return false;
            config.id = existing->id;
        }
        storage.save_map_config(config);
        return true;
    } catch (const StorageError& error) {
        if (!call.master()) throw;  // a master still has to ask its bots
        log::warn("Failed to apply a map-config default",
                  {{"map", config.map_name}, {"error", error.what()}});
        return false;
    }
}

// Asks the bots one after another; an offline one costs the whole timeout.
BotCounts propagate_to_bots(const Call& call, const MapConfig& config, bool overwrite_user_edits) {
    BotCounts counts;
    if (!call.master()) return counts;
    const auto servers = call.storage().get_servers();

    sync::request::SaveMapConfig request;
    request.config = record::to_value(config);
    // Without this key a bot keeps a record that an administrator edited.
    if (overwrite_user_edits) request.config["overwrite_user_edits"] = true;
    for (const GameServer& server : servers) {
        try {
            const auto permit = bot_wait_permit(call, server.id);
            const sync::ClientResponse answer = call.master()->send_request_to_server(
                server.id, request, std::chrono::seconds(10), call.request.stop);
            ++counts.sent;
            if (std::holds_alternative<sync::response::Error>(answer)) ++counts.failed;
        } catch (const sync::NoAnswer&) {
            ++counts.skipped;
        }
    }
    return counts;
}

Response list_map_config_defaults(const Call& call) {
    return json({{"defaults", record::to_value(call.storage().get_map_config_defaults())}});
}

Response get_map_config_default(const Call& call) {
    return json(stored_default(call, call.path.text("map_name")));
}

Response save_map_config_default_endpoint(const Call& call) {
    const std::string map_name = call.path.text("map_name");
    auto settings = call.strict_body<MapConfigDefault>();
    settings.map_name = map_name;

    call.storage().save_map_config_default(settings);
    call.audit("mapconfig_default_save", "Saved global map-config default for '{}'", map_name);
    log::info("Global map-config default saved", {{"map", map_name}});
    return json({{"ok", true}});
}

Response delete_map_config_default_endpoint(const Call& call) {
    const std::string map_name = call.path.text("map_name");

    call.storage().delete_map_config_default(map_name);
    call.audit("mapconfig_default_delete", "Deleted global map-config default for '{}'", map_name);
    return json({{"ok", true}});
}

Response propagate_map_config_default(const Call& call) {
    const std::string map_name = call.path.text("map_name");
    const bool overwrite = call.strict_body<PropagateBody>().overwrite_user_edits;

    const MapConfig config = seeded_config(stored_default(call, map_name));
    const bool master_updated = propagate_locally(call, config, overwrite);
    const BotCounts bots = propagate_to_bots(call, config, overwrite);
    call.audit("mapconfig_default_propagate",
               "Propagated map-config default '{}' (overwrite_user_edits={}, master_updated={}, "
               "clients_sent={}, skipped={}, failed={})",
               map_name, overwrite, master_updated, bots.sent, bots.skipped, bots.failed);
    return json({{"clients_failed", bots.failed},
                 {"clients_sent", bots.sent},
                 {"clients_skipped", bots.skipped},
                 {"master_updated", master_updated},
                 {"ok", true}});
}

}  // namespace

RouteTable map_config_default_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/map-config-defaults", AdminOnly, list_map_config_defaults,
         "List the default settings of all maps"},
        {"GET", "/map-config-defaults/:map_name", AdminOnly, get_map_config_default,
         "Read a map's default settings"},
        {"PUT", "/map-config-defaults/:map_name", AdminOnly, save_map_config_default_endpoint,
         "Save a map's default settings"},
        {"DELETE", "/map-config-defaults/:map_name", AdminOnly, delete_map_config_default_endpoint,
         "Delete a map's default settings"},
        {"POST", "/map-config-defaults/:map_name/propagate", AdminOnly,
         propagate_map_config_default,
         "Apply a map's default settings here and on every managed server"},
    };
    return routes;
}

}  // namespace qv::web
