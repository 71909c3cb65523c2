#include "sync/client/payloads.h"

#include "base/build_id.h"

namespace qv::sync {
namespace {

struct DataToJson {
    Json operator()(const Empty&) const { return "Empty"; }
    Json operator()(const Text& data) const { return {{"Text", data.text}}; }
    Json operator()(const Kill& data) const {
        return {{"Kill",
                 {{"damage", data.damage},
                  {"damage_type", data.damage_type},
                  {"hit_location", data.hit_location},
                  {"weapon", data.weapon}}}};
    }
    Json operator()(const MapChange& data) const {
        return {{"MapChange", {{"new", data.new_map}, {"old", or_null(data.old_map)}}}};
    }
    Json operator()(const Custom& data) const { return {{"Custom", data.value}}; }
};

bool is_chat(std::string_view key) {
    return key == "EVT_CLIENT_SAY" || key == "EVT_CLIENT_TEAM_SAY" ||
           key == "EVT_CLIENT_SQUAD_SAY" || key == "EVT_CLIENT_PRIVATE_SAY";
}

std::optional<std::string> auth_name(const Client& client) {
    if (!client.auth.empty()) return client.auth;
    return client.authl == "" ? std::nullopt : client.authl;
}

}  // namespace

EventPayload event_payload(const Event& event, const BotContext& bot) {
    Json data = std::visit(DataToJson{}, event.data);
    if (event.client_id && data.is_object() &&
        is_chat(bot.event_registry.get_key(event.event_type))) {
        const Client speaker =
            bot.clients.get_by_cid(std::to_string(*event.client_id)).value_or(Client());
        data["guid"] = speaker.guid;
        data["name"] = speaker.display_name();
    }
    return {.event_type = std::to_string(event.event_type.value),
            .timestamp = now(),
            .client_id = event.client_id,
            .target_id = event.target_id,
            .data = std::move(data)};
}

std::vector<PlayerSync> player_payloads(const Clients& clients) {
    std::vector<PlayerSync> players;
    for (const Client& client : clients.get_all()) {
        if (client.guid.empty()) continue;
        players.push_back({.guid = client.guid,
                           .name = client.display_name(),
                           .ip = client.ip,
                           .group_bits = client.group_bits,
                           .auth = auth_name(client)});
    }
    return players;
}

HeartbeatRequest heartbeat_payload(std::int64_t server_id, const BotContext* bot) {
    HeartbeatRequest heartbeat{.server_id = server_id,
                               .status = "online",
                               .build_hash = std::string(build_hash()),
                               .version = std::string(version())};
    if (bot) {
        bot->game.read([&](const Game& game) {
            heartbeat.current_map = game.map_name;
            heartbeat.max_clients = game.max_clients.value_or(0);
        });
        heartbeat.player_count = static_cast<std::uint32_t>(bot->clients.count());
    }
    return heartbeat;
}

}  // namespace qv::sync
