#include "plugins/support/votes.h"

#include "base/text.h"

namespace qv {

std::string vote_type(std::string_view word) {
    std::string name = lower(word);
    if (name.find("kick") != name.npos) return "kick";
    if (name == "g_nextmap") return "nextmap";
    return name;
}

}  // namespace qv
