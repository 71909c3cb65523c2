#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "record/json.h"

// Reads a part of a request body and skips the rest, which takes no memory. As a Json value a body
// can take 50 times its size, so use these until the sender is authorized. They throw ReadError as
// from_body() does.
namespace qv::record {

namespace detail {
void read_body_head(std::string_view text, const Shape& shape, void* target);
}  // namespace detail

// `Head` is a record of the first fields of the body's record.
template <class Head>
Head from_body_head(std::string_view text) {
    Head head{};
    detail::read_body_head(text, shape_of<Head>(), &head);
    return head;
}

// The same as text_at(from_body<Json>(text), key).
std::optional<std::string> text_in_body(std::string_view text, std::string_view key);

}  // namespace qv::record
