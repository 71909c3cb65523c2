#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// A named admin level.
struct Group {
    std::uint64_t id = 0;
    std::string name;
    std::string keyword;
    std::uint32_t level = 0;
    Time time_add = now();
    Time time_edit = now();

    QV_RECORD(Group,
              QV_FIELD(id),
              QV_FIELD(name),
              QV_FIELD(keyword),
              QV_FIELD(level),
              QV_FIELD(time_add),
              QV_FIELD(time_edit));
};

// The highest group at or below that level (the last one in a tie), or null. Points into `groups`.
const Group* group_of_level(const std::vector<Group>& groups, std::uint32_t level);

}  // namespace qv
