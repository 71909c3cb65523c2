#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// An admin level under a name.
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

// The group that a player of that level belongs to: the highest that he reaches, and the last of
// several at one level. Null when he reaches none. Points into the list.
const Group* group_of_level(const std::vector<Group>& groups, std::uint32_t level);

}  // namespace qv
