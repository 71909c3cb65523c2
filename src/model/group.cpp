#include "model/group.h"

namespace qv {

const Group* group_of_level(const std::vector<Group>& groups, std::uint32_t level) {
    const Group* best = nullptr;
    for (const Group& group : groups) {
        if (group.level <= level && (!best || group.level >= best->level)) best = &group;
    }
    return best;
}

}  // namespace qv
