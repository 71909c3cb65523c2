#include "model/maps.h"

#include <algorithm>

#include "base/ascii.h"

namespace qv {

bool is_map_name(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return is_ascii_alphanumeric(c) || c == '_' || c == '-';
    });
}

}  // namespace qv
