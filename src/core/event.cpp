#include "core/event.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/error.h"
#include "base/time.h"
#include "record/json.h"

namespace qv {

namespace {

struct BuiltIn {
    std::string_view key;
    std::string_view name;
};

// In this order, so that the first registry of a process numbers them from 1 to 56.
constexpr BuiltIn built_in_events[] = {
    {"EVT_EXIT", "Program Exit"},
    {"EVT_STOP", "Stop Process"},
    {"EVT_UNKNOWN", "Unknown Event"},
    {"EVT_CUSTOM", "Custom Event"},
    {"EVT_PLUGIN_ENABLED", "Plugin Enabled"},
    {"EVT_PLUGIN_DISABLED", "Plugin Disabled"},
    {"EVT_PLUGIN_LOADED", "Plugin Loaded"},
    {"EVT_PLUGIN_UNLOADED", "Plugin Unloaded"},
    {"EVT_CLIENT_SAY", "Say"},
    {"EVT_CLIENT_TEAM_SAY", "Team Say"},
    {"EVT_CLIENT_SQUAD_SAY", "Squad Say"},
    {"EVT_CLIENT_PRIVATE_SAY", "Private Message"},
    {"EVT_CLIENT_CONNECT", "Client Connect"},
    {"EVT_CLIENT_AUTH", "Client Authenticated"},
    {"EVT_CLIENT_DISCONNECT", "Client Disconnect"},
    {"EVT_CLIENT_UPDATE", "Client Update"},
    {"EVT_CLIENT_KILL", "Client Kill"},
    {"EVT_CLIENT_GIB", "Client Gib"},
    {"EVT_CLIENT_GIB_TEAM", "Client Gib Team"},
    {"EVT_CLIENT_GIB_SELF", "Client Gib Self"},
    {"EVT_CLIENT_SUICIDE", "Client Suicide"},
    {"EVT_CLIENT_KILL_TEAM", "Client Team Kill"},
    {"EVT_CLIENT_DAMAGE", "Client Damage"},
    {"EVT_CLIENT_DAMAGE_SELF", "Client Damage Self"},
    {"EVT_CLIENT_DAMAGE_TEAM", "Client Team Damage"},
    {"EVT_CLIENT_JOIN", "Client Join Team"},
    {"EVT_CLIENT_NAME_CHANGE", "Client Name Change"},
    {"EVT_CLIENT_TEAM_CHANGE", "Client Team Change"},
    {"EVT_CLIENT_TEAM_CHANGE2", "Client Team Change 2"},
    {"EVT_CLIENT_ITEM_PICKUP", "Client Item Pickup"},
    {"EVT_CLIENT_ACTION", "Client Action"},
    {"EVT_CLIENT_KICK", "Client Kicked"},
    {"EVT_CLIENT_BAN", "Client Banned"},
    {"EVT_CLIENT_BAN_TEMP", "Client Temp Banned"},
    {"EVT_CLIENT_UNBAN", "Client Unbanned"},
    {"EVT_CLIENT_WARN", "Client Warned"},
    {"EVT_CLIENT_NOTICE", "Client given a notice"},
    {"EVT_GAME_ROUND_START", "Game Round Start"},
    {"EVT_GAME_ROUND_END", "Game Round End"},
    {"EVT_GAME_WARMUP", "Game Warmup"},
    {"EVT_GAME_EXIT", "Game Exit"},
    {"EVT_GAME_MAP_CHANGE", "Map Changed"},
    {"EVT_CLIENT_INFO_CHANGE", "Client Info Changed"},
    {"EVT_CLIENT_RADIO", "Client Radio"},
    {"EVT_CLIENT_CALLVOTE", "Client Callvote"},
    {"EVT_CLIENT_VOTE", "Client Vote"},
    {"EVT_CLIENT_FLAG_PICKUP", "Client Flag Pickup"},
    {"EVT_CLIENT_FLAG_DROPPED", "Client Flag Dropped"},
    {"EVT_CLIENT_FLAG_CAPTURED", "Client Flag Captured"},
    {"EVT_CLIENT_FLAG_RETURNED", "Client Flag Returned"},
    {"EVT_CLIENT_BOMB_PLANTED", "Client Bomb Planted"},
    {"EVT_CLIENT_BOMB_DEFUSED", "Client Bomb Defused"},
    {"EVT_CLIENT_BOMB_EXPLODED", "Client Bomb Exploded"},
    {"EVT_CLIENT_ASSIST", "Client Assist"},
    {"EVT_SURVIVOR_WIN", "Survivor Win"},
    {"EVT_CLIENT_SPAWN", "Client Spawn"},
};

std::atomic<std::uint32_t> next_event_id = 1;

using record::to_json;

struct DebugText {
    std::string operator()(const Empty&) const { return "Empty"; }
    std::string operator()(const Text& data) const {
        return fmt::format("Text({})", to_json(data.text));
    }
    std::string operator()(const Kill& data) const {
        return fmt::format("Kill {{ weapon: {}, damage: {:#}, damage_type: {}, hit_location: {} }}",
                           to_json(data.weapon), data.damage, to_json(data.damage_type),
                           to_json(data.hit_location));
    }
    std::string operator()(const MapChange& data) const {
        const std::string old =
            data.old_map ? fmt::format("Some({})", to_json(*data.old_map)) : "None";
        return fmt::format("MapChange {{ old: {}, new: {} }}", old, to_json(data.new_map));
    }
    std::string operator()(const Custom& data) const {
        return fmt::format("Custom({})", to_json(data.value));
    }
};

}  // namespace

std::string debug_text(const EventData& data) {
    return std::visit(DebugText{}, data);
}

Event::Event(EventId type, EventData what)
    : data(std::move(what)), time(unix_seconds(now())), event_type(type) {}

const std::string* Event::text() const {
    const Text* payload = std::get_if<Text>(&data);
    return payload ? &payload->text : nullptr;
}

const Kill* Event::kill() const {
    return std::get_if<Kill>(&data);
}

EventRegistry::EventRegistry() {
    for (const auto& [key, name] : built_in_events) create_event(key, name);
}

EventId EventRegistry::create_event(std::string_view key, std::string_view name) {
    const auto [place, is_new] = by_key_.try_emplace(std::string(key), entries_.size());
    if (is_new) entries_.push_back({{next_event_id++}, std::string(key), std::string(name)});
    return entries_[place->second].id;
}

std::optional<EventId> EventRegistry::get_id(std::string_view key) const {
    const auto place = by_key_.find(key);
    if (place == by_key_.end()) return std::nullopt;
    return entries_[place->second].id;
}

const EventRegistry::Entry* EventRegistry::find(EventId id) const {
    // Ids only ever grow, so the entries stand in their order.
    const auto entry = std::ranges::lower_bound(entries_, id, {}, &Entry::id);
    return entry != entries_.end() && entry->id == id ? &*entry : nullptr;
}

std::string_view EventRegistry::get_key(EventId id) const {
    const Entry* entry = find(id);
    return entry ? std::string_view(entry->key) : std::string_view();
}

std::string_view EventRegistry::get_name(EventId id) const {
    const Entry* entry = find(id);
    return entry ? std::string_view(entry->name) : std::string_view();
}

Event EventRegistry::make(std::string_view key, EventData data, std::optional<std::int64_t> client,
                          std::optional<std::int64_t> target) const {
    const std::optional<EventId> id = get_id(key);
    if (!id) throw Error("No event has the key '{}'", key);
    Event event(*id, std::move(data));
    event.client_id = client;
    event.target_id = target;
    return event;
}

}  // namespace qv
