#include "record/partial_json.h"

#include "record/reader.h"
#include "record/text_input.h"

namespace qv::record {

void detail::read_body_head(std::string_view text, const Shape& shape, void* target) {
    TextInput input(text);
    input.reports_path = true;
    Reader(input).read_head(shape, target);
}

std::optional<std::string> text_in_body(std::string_view text, std::string_view key) {
    TextInput input(text);
    if (input.peek() != Token::Kind::Object) {
        input.skip_value();
        return std::nullopt;
    }
    std::optional<std::string> found;
    input.enter();
    for (std::string_view name; input.next_key(name);) {
        const bool is_wanted = name == key;
        if (is_wanted) found.reset();  // the last of duplicate keys counts
        input.to_value();
        if (is_wanted && input.peek() == Token::Kind::Text) {
            found = input.next().text;
        } else {
            input.skip_value();
        }
    }
    return found;
}

}  // namespace qv::record
