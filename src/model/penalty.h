#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"
#include "record/table.h"

namespace qv {

enum class PenaltyType : std::uint8_t { Warning, Notice, Kick, Ban, TempBan, Mute };

constexpr auto words(PenaltyType) {
    return std::to_array<std::string_view>({"Warning", "Notice", "Kick", "Ban", "TempBan", "Mute"});
}

// One penalty given to a player.
struct Penalty {
    std::int64_t id = 0;
    PenaltyType penalty_type = PenaltyType::Warning;
    std::int64_t client_id = 0;
    std::optional<std::int64_t> admin_id;  // the player who gave it
    std::optional<std::int64_t> duration;  // minutes for a ban, seconds for a mute
    std::string reason;
    std::string keyword;
    bool inactive = false;  // lifted
    Time time_add = now();
    Time time_edit = time_add;
    std::optional<Time> time_expire;
    std::optional<std::int64_t> server_id;

    QV_RECORD(Penalty,
              QV_FIELD(id),
              QV_FIELD(penalty_type),
              QV_FIELD(client_id),
              QV_FIELD(admin_id),
              QV_FIELD(duration),
              QV_FIELD(reason),
              QV_FIELD(keyword),
              QV_FIELD(inactive),
              QV_FIELD(time_add),
              QV_FIELD(time_edit),
              QV_FIELD(time_expire),
              QV_FIELD(server_id));
};

}  // namespace qv
