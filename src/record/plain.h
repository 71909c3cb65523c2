#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>

#include "record/shape.h"

// Type-erased access to scalars, for the readers and writers.
namespace qv::record {

template <class N>
N load(const void* place) {
    N number;
    std::memcpy(&number, place, sizeof number);
    return number;
}

inline std::int64_t load_signed(const void* place, std::size_t size) {
    switch (size) {
        case 1:
            return load<std::int8_t>(place);
        case 2:
            return load<std::int16_t>(place);
        case 4:
            return load<std::int32_t>(place);
        default:
            return load<std::int64_t>(place);
    }
}

inline std::uint64_t load_unsigned(const void* place, std::size_t size) {
    switch (size) {
        case 1:
            return load<std::uint8_t>(place);
        case 2:
            return load<std::uint16_t>(place);
        case 4:
            return load<std::uint32_t>(place);
        default:
            return load<std::uint64_t>(place);
    }
}

// The lowest `size` bytes of the number, signed or not.
inline void store(void* place, std::size_t size, std::uint64_t number) {
    const auto put = [&](auto narrow) { std::memcpy(place, &narrow, sizeof narrow); };
    switch (size) {
        case 1:
            return put(static_cast<std::uint8_t>(number));
        case 2:
            return put(static_cast<std::uint16_t>(number));
        case 4:
            return put(static_cast<std::uint32_t>(number));
        default:
            return put(number);
    }
}

inline const void* part(const void* record, const Member& member) {
    return static_cast<const char*>(record) + member.offset;
}
inline void* part(void* record, const Member& member) {
    return static_cast<char*>(record) + member.offset;
}

// The maximum of an integer shape. The minimum of a signed one is its negation minus 1.
inline std::uint64_t max_value_of(const Shape& shape) {
    const bool is_signed = shape.form == Shape::Form::Signed;
    return std::numeric_limits<std::uint64_t>::max() >> (64 - 8 * shape.size + (is_signed ? 1 : 0));
}

// Whether the key must be present.
inline bool is_required(const Member& member) {
    return !member.has_default && member.shape->form != Shape::Form::Optional;
}

// Whether a writer leaves the field out of this record.
inline bool is_omitted(const Member& member, const void* value) {
    return !member.is_written ||
           (member.omits_absent && member.shape->count && member.shape->count(value) == 0);
}

// Returns `text` if it is valid UTF-8, otherwise a repaired copy stored in `repaired`. Player names
// can contain any bytes, and JSON parsers reject invalid UTF-8.
std::string_view as_utf8(std::string_view text, std::string& repaired);

// Appends the text as a JSON string literal.
void append_quoted(std::string& out, std::string_view text);

// The shortest text that reads back as the same number of that size, always with a fraction or an
// exponent; empty when the number is not finite.
std::string float_text(const void* place, std::size_t size);
// The same without an exponent.
std::string plain_float_text(double number);

}  // namespace qv::record
