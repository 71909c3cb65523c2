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

std::atomic<std::uint32_t> next_event_id = 1;

using record::to_json;

struct DebugText {
    std::string operator()(const Empty&) const { return "Empty"; }
    std::string operator()(const Text& data) const {
        return fmt::format("Text({})", to_json(data.text));
    }
    std::string operator()(const Kill& data) const {
        return fmt::format(
            "Kill {{ weapon: {}, damage: {:.1f}, damage_type: {}, hit_location: {} }}",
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

Event::Event(EventId type, EventData payload)
    : data(std::move(payload)), time(unix_seconds(now())), event_type(type) {}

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
    const auto [position, is_new] = by_key_.try_emplace(std::string(key), entries_.size());
    if (is_new) entries_.push_back({{next_event_id++}, std::string(key), std::string(name)});
    return entries_[position->second].id;
}

std::optional<EventId> EventRegistry::get_id(std::string_view key) const {
    const auto position = by_key_.find(key);
    if (position == by_key_.end()) return std::nullopt;
    return entries_[position->second].id;
}

std::string_view EventRegistry::get_key(EventId id) const {
    // Ids only increase, so the entries are sorted by id.
    const auto entry = std::ranges::lower_bound(entries_, id, {}, &Entry::id);
    if (entry == entries_.end() || entry->id != id) return {};
    return entry->key;
}

bool EventRegistry::is(const Event& event, EventKey key) const {
    return get_key(event.event_type) == key.text();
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
