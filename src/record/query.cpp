#include "record/query.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "base/time.h"
#include "record/plain.h"

namespace qv::record::detail {
namespace {

[[noreturn]] void fail_parse(std::string reason) {
    throw ReadError(ReadError::Kind::Data, "", std::move(reason));
}

// Form encoding uses "+" for a space.
std::string decoded(std::string_view text) {
    return repair_utf8(percent_decode(replace_all(text, "+", " ")));
}

void read_integer(const Shape& shape, std::string_view text, void* target) {
    if (text.empty()) fail_parse("cannot parse integer from empty string");
    const bool is_signed = shape.form == Shape::Form::Signed;
    const bool is_negative = is_signed && text[0] == '-';
    const std::string_view digits = text.substr(is_negative || text[0] == '+' ? 1 : 0);
    if (digits.empty() || !std::ranges::all_of(digits, is_ascii_digit)) {
        fail_parse("invalid digit found in string");
    }
    const auto number = parse_number<std::uint64_t>(digits);
    const std::uint64_t highest = max_value_of(shape) + (is_negative ? 1 : 0);
    if (!number || *number > highest) {
        fail_parse(is_negative ? "number too small to fit in target type"
                               : "number too large to fit in target type");
    }
    store(target, shape.size, is_negative ? 0 - *number : *number);
}

void read_scalar(const Shape& shape, const std::string& text, void* target) {
    using Form = Shape::Form;
    switch (shape.form) {
        case Form::Optional:
            return read_scalar(*shape.element, text, shape.add(target));
        case Form::Signed:
        case Form::Unsigned:
            return read_integer(shape, text, target);
        case Form::Boolean:
            if (text != "true" && text != "false") {
                fail_parse("provided string was not `true` or `false`");
            }
            *static_cast<bool*>(target) = text == "true";
            return;
        case Form::Text:
            *static_cast<std::string*>(target) = text;
            return;
        case Form::Word: {
            const auto found = std::ranges::find(shape.words, text);
            if (found == shape.words.end()) {
                fail_parse(fmt::format("unknown variant `{}`, expected {}", text,
                                       choice_text(shape.words)));
            }
            store(target, shape.size, static_cast<std::uint64_t>(found - shape.words.begin()));
            return;
        }
        default:
            throw Error("A query string cannot hold {}", shape.expected);
    }
}

}  // namespace

void read_query(std::string_view text, const Shape& shape, void* target) {
    std::vector<bool> seen(shape.members.size());
    for (const std::string_view pair : split(text, '&')) {
        if (pair.empty()) continue;
        const std::size_t equals = std::min(pair.find('='), pair.size());
        const std::string key = decoded(pair.substr(0, equals));
        const auto member = std::ranges::find(shape.members, key, &Member::key);
        if (member == shape.members.end()) continue;
        const auto index = static_cast<std::size_t>(member - shape.members.begin());
        if (seen[index]) fail_parse(fmt::format("duplicate field `{}`", key));
        seen[index] = true;
        read_scalar(*member->shape, decoded(pair.substr(std::min(equals + 1, pair.size()))),
                    part(target, *member));
    }
    for (std::size_t i = 0; i < seen.size(); ++i) {
        const Member& member = shape.members[i];
        if (!seen[i] && is_required(member))
            fail_parse(fmt::format("missing field `{}`", member.key));
    }
}

}  // namespace qv::record::detail
