#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "record/table.h"

// Penalties as a bot and its master exchange them.
namespace qv::sync {

enum class PenaltyScope : std::uint8_t { Local, Global };

constexpr auto words(PenaltyScope) {
    return std::to_array<std::string_view>({"local", "global"});
}

struct PenaltySync {
    std::int64_t origin_id = 0;
    std::string penalty_type;  // a word of PenaltyType, anything else counts as a warning
    std::string client_guid;
    std::string client_name;
    std::optional<std::string> admin_name = {};
    std::string reason;
    std::optional<std::int64_t> duration = {};  // seconds from the timestamp, absent for no expiry
    PenaltyScope scope = PenaltyScope::Local;
    std::int64_t server_id = 0;  // where it was given
    Time timestamp;

    QV_RECORD(PenaltySync,
              QV_FIELD(origin_id),
              QV_FIELD(penalty_type),
              QV_FIELD(client_guid),
              QV_FIELD(client_name),
              QV_FIELD(admin_name),
              QV_FIELD(reason),
              QV_FIELD(duration),
              QV_FIELD(scope),
              QV_FIELD(server_id),
              QV_FIELD(timestamp));
};

}  // namespace qv::sync
