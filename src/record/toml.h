#pragma once

#include <string_view>

#include "record/read_error.h"
#include "record/shape.h"

namespace qv::record {

namespace detail {
void read_toml(std::string_view text, const Shape& shape, void* target);
}

// Reads a TOML document into a record, a table or an array for each of its parts. Generic fields
// become `Json`: integers and floats stay apart, dates and times become text. `from_toml<Json>` is
// the whole document. Throws ReadError with line and column; the message never shows the value of
// a secret field.
template <class T>
T from_toml(std::string_view text) {
    T value{};
    detail::read_toml(text, shape_of<T>(), &value);
    return value;
}

}  // namespace qv::record
