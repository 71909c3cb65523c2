#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// A logged chat line.
struct ChatMessage {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string client_name;
    std::string channel;
    std::string message;
    Time time_add = now();
    std::optional<std::int64_t> server_id;

    QV_RECORD(ChatMessage,
              QV_FIELD(id),
              QV_FIELD(client_id),
              QV_FIELD(client_name),
              QV_FIELD(channel),
              QV_FIELD(message),
              QV_FIELD(time_add),
              QV_FIELD(server_id));
};

// A vote that a player called.
struct VoteRecord {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string client_name;
    std::string vote_type;
    std::string vote_data;
    Time time_add = now();

    QV_RECORD(VoteRecord,
              QV_FIELD(id),
              QV_FIELD(client_id),
              QV_FIELD(client_name),
              QV_FIELD(vote_type),
              QV_FIELD(vote_data),
              QV_FIELD(time_add));
};

}  // namespace qv
