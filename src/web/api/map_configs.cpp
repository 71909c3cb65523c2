#include "base/log.h"
#include "base/text.h"
#include "model/maps.h"
#include "web/route.h"
#include "web/server_maps.h"

namespace qv::web {
namespace {

struct MapConfigBody : MapConfig {
    std::optional<std::string> sent_source;  // a null becomes "user"

    QV_RECORD(MapConfigBody,
              QV_FIELD(map_name),
              QV_FIELD(gametype).defaulted(),
              QV_FIELD(capturelimit),
              QV_FIELD(timelimit),
              QV_FIELD(fraglimit),
              QV_FIELD(g_gear).defaulted(),
              QV_FIELD(g_gravity),
              QV_FIELD(g_friendlyfire),
              QV_FIELD(g_followstrict),
              QV_FIELD(g_waverespawns),
              QV_FIELD(g_bombdefusetime),
              QV_FIELD(g_bombexplodetime),
              QV_FIELD(g_swaproles),
              QV_FIELD(g_maxrounds),
              QV_FIELD(g_matchmode),
              QV_FIELD(g_respawndelay),
              QV_FIELD(startmessage).defaulted(),
              QV_FIELD(skiprandom).defaulted(),
              QV_FIELD(bot).defaulted(),
              QV_FIELD(custom_commands).defaulted(),
              QV_FIELD(supported_gametypes).defaulted(),
              QV_FIELD(default_gametype).defaulted(),
              QV_FIELD(g_suddendeath).defaulted(),
              QV_FIELD(g_teamdamage).defaulted(),
              record::field<Self>("source", &Self::sent_source).defaulted());
};

// The record that the request's body describes, with id 0.
MapConfig config_from_body(const Call& call) {
    auto body = call.strict_body<MapConfigBody>();
    MapConfig& config = body;
    config.map_name = std::string(trim(config.map_name));
    if (config.map_name.empty()) throw Failure(400, "map_name is required");
    config.source = body.sent_source.value_or("user");
    return config;
}

MapConfig stored_config(const Call& call, Storage::Id id) {
    return or_404(call.storage().get_map_config_by_id(id), "Map config not found");
}

Response list_map_configs(const Call& call) {
    return hide_commands(call,
                         json({{"configs", record::to_value(call.storage().get_map_configs())}}));
}

Response get_map_config(const Call& call) {
    return hide_commands(call, json(stored_config(call, call.id())));
}

Response create_map_config(const Call& call) {
    const MapConfig config = config_from_body(call);
    if (call.storage().get_map_config(config.map_name)) {
        throw Failure(409, "Config for '{}' already exists", config.map_name);
    }

    const auto id = call.storage().save_map_config(config);
    call.audit("mapconfig_create", "Created map config for '{}'", config.map_name);
    log::info("Map config created via web UI", {{"map", config.map_name}});
    return json({{"id", id}}, 201);
}

Response update_map_config(const Call& call) {
    const auto id = call.id();
    MapConfig config = config_from_body(call);
    config.id = stored_config(call, id).id;

    call.storage().save_map_config(config);
    call.audit("mapconfig_update", "Updated map config for '{}'", config.map_name);
    log::info("Map config updated via web UI", {{"map", config.map_name}});
    return json({{"ok", true}});
}

Response delete_map_config(const Call& call) {
    const MapConfig config = stored_config(call, call.id());

    call.storage().delete_map_config(config.id);
    call.audit("mapconfig_delete", "Deleted map config for '{}'", config.map_name);
    log::info("Map config deleted via web UI", {{"map", config.map_name}});
    return json({{"ok", true}});
}

}  // namespace

RouteTable map_config_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/map-configs", AuthUser, list_map_configs, "List the per-map settings"},
        {"POST", "/map-configs", AdminOnly, create_map_config, "Add settings for a map"},
        {"GET", "/map-configs/:id", AuthUser, get_map_config, "Read a map's settings"},
        {"PUT", "/map-configs/:id", AdminOnly, update_map_config, "Replace a map's settings"},
        {"DELETE", "/map-configs/:id", AdminOnly, delete_map_config, "Delete a map's settings"},
    };
    return routes;
}

}  // namespace qv::web
