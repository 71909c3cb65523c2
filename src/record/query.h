#pragma once

#include <string_view>

#include "record/read_error.h"
#include "record/shape.h"

namespace qv::record {

namespace detail {
void read_query(std::string_view text, const Shape& shape, void* target);
}

// Parses a query string without its "?", such as "limit=50&q=ut4%20casa", into a record of scalars.
// A key with an empty value counts as present. Throws ReadError.
template <class T>
T from_query(std::string_view text) {
    T value{};
    detail::read_query(text, shape_of<T>(), &value);
    return value;
}

}  // namespace qv::record
