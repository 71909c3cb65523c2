#include "base/error_prefix.h"
#include "core/bot_context.h"
#include "model/maps.h"
#include "plugins/mapconfig/apply_config.h"
#include "record/json.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {
namespace {

response::Ok ok_with_config(std::string message, const MapConfig& config) {
    return {std::move(message), Json{{"config", record::to_value(config)}}};
}

// A default that the master propagates replaces an administrator's edits only when asked to.
bool keeps_user_edits(const MapConfig& stored, const MapConfig& incoming, const Json& payload) {
    const bool overwrite =
        payload.is_object() && payload.value("overwrite_user_edits", Json()) == true;
    return stored.source == "user" && incoming.source == "default_seed" && !overwrite;
}

}  // namespace

response::MapConfigs handle(const request::ListMapConfigs&, HandlerContext& context) {
    return {record::to_value(context.storage.get_map_configs())};
}

response::Ok handle(const request::SaveMapConfig& request, HandlerContext& context) {
    auto config = with_error_prefix("Invalid MapConfig payload",
                                    [&] { return record::from_value<MapConfig>(request.config); });
    if (const auto stored =
            config.id == 0 ? context.storage.get_map_config(config.map_name) : std::nullopt) {
        if (keeps_user_edits(*stored, config, request.config)) {
            return {
                fmt::format("Kept user-edited map_config #{} ({})", stored->id, stored->map_name),
                Json{{"id", stored->id}, {"skipped", true}}};
        }
        config.id = stored->id;
        if (config.source != "default_seed") {
            if (config.supported_gametypes.empty())
                config.supported_gametypes = stored->supported_gametypes;
            if (!config.default_gametype) config.default_gametype = stored->default_gametype;
        }
    }
    const auto id = context.storage.save_map_config(config);
    return {fmt::format("Saved map_config #{} ({})", id, config.map_name), Json{{"id", id}}};
}

response::Ok handle(const request::DeleteMapConfig& request, HandlerContext& context) {
    context.storage.delete_map_config(request.id);
    return {fmt::format("Deleted map_config #{}", request.id)};
}

response::Ok handle(const request::EnsureMapConfig& request, HandlerContext& context) {
    return ok_with_config("Ensured map_config for " + request.map_name,
                          context.storage.ensure_map_config(request.map_name));
}

response::Ok handle(const request::ApplyMapConfig& request, HandlerContext& context) {
    const BotContext& bot = context.require_bot("ApplyMapConfig (no BotContext)");
    const MapConfig config = context.storage.ensure_map_config(request.map_name);
    if (!mapconfig::apply_config(bot, config, context.stop, /*is_map_start=*/false).accepted) {
        throw Error("Failed to apply map config for {}: the game server accepted no command",
                    request.map_name);
    }
    return ok_with_config("Applied map config for " + request.map_name, config);
}

response::Ok handle(const request::ResetMapConfig& request, HandlerContext& context) {
    if (const auto stored = context.storage.get_map_config(request.map_name)) {
        context.storage.delete_map_config(stored->id);
    }
    return ok_with_config("Reset map_config for " + request.map_name,
                          context.storage.ensure_map_config(request.map_name));
}

}  // namespace qv::sync
