#pragma once

#include <cstdint>
#include <string>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// A name that a player has used.
struct Alias {
    std::int64_t id = 0;
    std::int64_t client_id = 0;
    std::string alias;
    std::uint32_t num_used = 0;
    Time time_add = now();
    Time time_edit = now();

    QV_RECORD(Alias,
              QV_FIELD(id),
              QV_FIELD(client_id),
              QV_FIELD(alias),
              QV_FIELD(num_used),
              QV_FIELD(time_add),
              QV_FIELD(time_edit));
};

}  // namespace qv
