#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/time.h"
#include "record/table.h"
#include "record/value.h"

// The game events and player lists that a bot pushes to its master.
namespace qv::sync {

struct EventPayload {
    std::string event_type;  // the numeric event id in decimal
    Time timestamp;
    std::optional<std::int64_t> client_id = {};  // slot
    std::optional<std::int64_t> target_id = {};  // slot
    Json data = {};

    QV_RECORD(EventPayload,
              QV_FIELD(event_type),
              QV_FIELD(timestamp),
              QV_FIELD(client_id),
              QV_FIELD(target_id),
              QV_FIELD(data));
};

struct EventBatch {
    std::int64_t server_id = 0;
    std::vector<EventPayload> events;

    QV_RECORD(EventBatch,
              QV_FIELD(server_id),
              QV_FIELD(events));
};

struct PlayerSync {
    std::string guid;
    std::string name;
    std::optional<std::string> ip = {};
    std::uint64_t group_bits = 0;
    std::vector<std::string> aliases = {};
    std::optional<std::string> auth = {};

    QV_RECORD(PlayerSync,
              QV_FIELD(guid),
              QV_FIELD(name),
              QV_FIELD(ip),
              QV_FIELD(group_bits),
              QV_FIELD(aliases),
              QV_FIELD(auth).defaulted());
};

struct PlayerSyncBatch {
    std::int64_t server_id = 0;
    std::vector<PlayerSync> players;

    QV_RECORD(PlayerSyncBatch,
              QV_FIELD(server_id),
              QV_FIELD(players));
};

}  // namespace qv::sync
