#pragma once

#include <string_view>

#include "record/read_error.h"
#include "record/shape.h"

namespace qv::record {

namespace detail {
void read_query(std::string_view text, const Shape& shape, void* target);
}

// Reads the query string of a web request, without its question mark, into a record of plain
// values: "limit=50&q=ut4%20casa". A key with an empty value is not a missing key. Throws
// ReadError.
template <class T>
T from_query(std::string_view text) {
    T value{};
    detail::read_query(text, shape_of<T>(), &value);
    return value;
}

}  // namespace qv::record
