#include "sync/master/server_config.h"

#include "base/log.h"
#include "record/json.h"
#include "sync/master/master.h"
#include "sync/protocol/message.h"

namespace qv::sync {

std::optional<ServerConfigPayload> stored_config(const GameServer& server) {
    if (!server.config_json || server.config_json->empty()) return std::nullopt;
    return record::from_json<ServerConfigPayload>(*server.config_json);
}

std::optional<ServerConfigPayload> readable_config(const GameServer& server) try {
    return stored_config(server);
} catch (const record::ReadError&) {
    return std::nullopt;
}

std::optional<std::int64_t> change_server_config(Storage& storage, Master* master,
                                                 Storage::Id server_id,
                                                 const ConfigChange& change) {
    std::optional<std::string> text;
    std::int64_t version = 0;
    const bool exists = storage.change_server(server_id, [&](GameServer& server) {
        text.reset();
        if (const auto config = change(server)) {
            server.config_json = text = record::to_json(*config);
            // A bot can store any version, the highest included.
            if (server.config_version < INT64_MAX) ++server.config_version;
            // Before the commit, so that no registration sees the new version without this.
            if (master) master->pending_configs.change([&](auto& ids) { ids.insert(server_id); });
        }
        version = server.config_version;
    });
    if (!exists) return std::nullopt;
    if (!text) return version;

    const message::ConfigUpdate update{{server_id, *text, version}};
    if (master && master->connections.send(server_id, update) == SendResult::Sent) {
        log::info("Config update pushed to connected client", {{"server_id", server_id}});
    }
    log::info("Server config updated", {{"server_id", server_id}, {"version", version}});
    return version;
}

std::optional<std::int64_t> persist_server_config(Storage& storage, Master* master,
                                                  Storage::Id server_id,
                                                  const ServerConfigPayload& config) {
    return change_server_config(storage, master, server_id, [&](GameServer& server) {
        server.address = config.address;
        server.port = config.port;
        return config;
    });
}

}  // namespace qv::sync
