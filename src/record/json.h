#pragma once

#include <string>
#include <string_view>

#include "record/read_error.h"
#include "record/shape.h"
#include "record/value.h"

// JSON serialization. T is a record, a tagged union, a word enumeration, a scalar, or an optional
// or vector of these.
namespace qv::record {

namespace detail {
void write_text(std::string& out, const Shape& shape, const void* value);
std::string write_indented(const Shape& shape, const void* value);
Json make_value(const Shape& shape, const void* value);
void read_document(std::string_view text, const Shape& shape, void* target);
void read_body(std::string_view text, const Shape& shape, void* target);
void read_value(const Json& value, const Shape& shape, void* target);
}  // namespace detail

// Compact text, with the fields in the order of their table.
template <class T>
std::string to_json(const T& value) {
    std::string out;
    detail::write_text(out, shape_of<T>(), &value);
    return out;
}

// For a braced value: to_json({{"id", 7}}).
inline std::string to_json(const Json& value) {
    return to_json<Json>(value);
}

// Pretty-printed with two spaces.
template <class T>
std::string to_indented_json(const T& value) {
    return detail::write_indented(shape_of<T>(), &value);
}

// As a Json value, whose object keys are sorted.
template <class T>
Json to_value(const T& value) {
    return detail::make_value(shape_of<T>(), &value);
}

// Parses a text that contains exactly one value. Throws ReadError.
template <class T>
T from_json(std::string_view text) {
    T value{};
    detail::read_document(text, shape_of<T>(), &value);
    return value;
}

// Parses a request body. Input after the value is ignored, and a ReadError's message starts with
// the path of the offending key.
template <class T>
T from_body(std::string_view text) {
    T value{};
    detail::read_body(text, shape_of<T>(), &value);
    return value;
}

// Throws ReadError, without a position.
template <class T>
T from_value(const Json& value) {
    T result{};
    detail::read_value(value, shape_of<T>(), &result);
    return result;
}

}  // namespace qv::record
