#pragma once

#include <string>

#include "record/shape.h"

namespace qv::record {

namespace detail {
void write_log_text(std::string& out, const Shape& shape, const void* value);
}

// One line for logs and people: `Players { players: [LivePlayer { cid: "3", guid: None }] }`.
// Secret fields show ***. It is never read back.
template <class T>
std::string log_text(const T& value) {
    std::string out;
    detail::write_log_text(out, shape_of<T>(), &value);
    return out;
}

}  // namespace qv::record
