#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/event_key.h"
#include "record/value.h"

namespace qv {

// The numeric type of an event, assigned by the EventRegistry.
struct EventId {
    std::uint32_t value = 0;
    auto operator<=>(const EventId&) const = default;
};

// Event payloads.
struct Empty {
    bool operator==(const Empty&) const = default;
};
struct Text {
    std::string text;
    bool operator==(const Text&) const = default;
};
struct Kill {
    std::string weapon;
    float damage = 0;
    std::string damage_type;
    std::string hit_location;
    bool operator==(const Kill&) const = default;
};
struct MapChange {
    std::optional<std::string> old_map;
    std::string new_map;
    bool operator==(const MapChange&) const = default;
};
struct Custom {
    Json value;
    bool operator==(const Custom&) const = default;
};
using EventData = std::variant<Empty, Text, Kill, MapChange, Custom>;

// For logs: `Text("hello")`, `MapChange { old: None, new: "ut4_casa" }`.
std::string debug_text(const EventData& data);

// Details of an event's log line that only the bot's own bookkeeping uses.
struct LogOrigin {
    std::uint64_t position = 0;  // counts the events read from the log; 0 for other events
    // The userinfo was sent by the player (ClientUserinfo) and can hold any key.
    bool is_client_userinfo = false;
    // So long that the game may have cut off the end.
    bool is_truncated = false;
    // "name: text" of a chat line, until the event handler has split it after the known name.
    std::string chat_line;
};

// A game event.
struct Event {
    Event(EventId type, EventData payload);  // stamped with the current time

    std::optional<std::int64_t> client_id;  // slot of the player who acted
    std::optional<std::int64_t> target_id;  // slot of the player acted upon
    EventData data;
    std::int64_t time;  // UNIX seconds
    EventId event_type;
    LogOrigin origin;

    const std::string* text() const;  // of a Text payload, else null
    const Kill* kill() const;         // of a Kill payload, else null
};

// Maps event keys such as "EVT_CLIENT_SAY" to types. Built once per process; concurrent reads are
// safe.
class EventRegistry {
public:
    EventRegistry();  // with the built-in keys

    // The type of the key; a key that is already registered keeps its type and its name.
    EventId create_event(std::string_view key, std::string_view name);
    std::optional<EventId> get_id(std::string_view key) const;
    // The key of a type; empty when no key has it. Valid as long as the registry.
    std::string_view get_key(EventId id) const;
    bool is(const Event& event, EventKey key) const;

    // Creates an event. Throws Error for an unknown key.
    Event make(std::string_view key, EventData data = Empty{},
               std::optional<std::int64_t> client = {},
               std::optional<std::int64_t> target = {}) const;

private:
    struct Entry {
        EventId id;
        std::string key;
        std::string name;
    };

    std::map<std::string, std::size_t, std::less<>> by_key_;
    std::vector<Entry> entries_;
};

}  // namespace qv
