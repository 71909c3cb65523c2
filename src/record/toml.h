#pragma once

#include <string_view>

#include "record/read_error.h"
#include "record/shape.h"

namespace qv::record {

namespace detail {
void read_toml(std::string_view text, const Shape& shape, void* target);
}

// Parses a TOML document into a record. In Json fields, integers and floats stay distinct, and
// dates and times become strings; `from_toml<Json>` returns the whole document. Throws ReadError
// with line and column; the message never shows the value of a secret field.
template <class T>
T from_toml(std::string_view text) {
    T value{};
    detail::read_toml(text, shape_of<T>(), &value);
    return value;
}

}  // namespace qv::record
