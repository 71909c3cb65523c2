#include "record/toml.h"

#include <sstream>

#include "record/reader.h"
#include "record/toml_document.h"

namespace qv::record {

toml::table parse_toml(std::string_view text) {
    try {
        return toml::parse(text);
    } catch (const toml::parse_error& error) {
        // The one description that quotes more than a character: it may be a password.
        const bool quotes = error.description().ends_with("is not representable in 64 bits");
        const auto& at = error.source().begin;
        throw ReadError(ReadError::Kind::Syntax, "",
                        std::string(quotes ? "integer out of range" : error.description()), at.line,
                        at.column);
    }
}

namespace detail {
namespace {

Held hold(const toml::node& node) {
    Held held;
    node.visit([&](const auto& typed) {
        if constexpr (toml::is_table<decltype(typed)>) {
            Held::Members members;
            for (const auto& [key, member] : typed) members.emplace_back(key.str(), hold(member));
            held.value = std::move(members);
        } else if constexpr (toml::is_array<decltype(typed)>) {
            Held::List list;
            for (const toml::node& element : typed) list.push_back(hold(element));
            held.value = std::move(list);
        } else if constexpr (toml::is_integer<decltype(typed)>) {
            const std::int64_t number = typed.get();
            if (number < 0)
                held.value = number;
            else
                held.value = static_cast<std::uint64_t>(number);
        } else if constexpr (toml::is_date<decltype(typed)> || toml::is_time<decltype(typed)> ||
                             toml::is_date_time<decltype(typed)>) {
            std::ostringstream text;
            text << typed.get();
            held.value = text.str();
        } else {
            held.value = typed.get();
        }
    });
    held.line = node.source().begin.line;
    held.column = node.source().begin.column;
    return held;
}

}  // namespace

void read_toml(std::string_view text, const Shape& shape, void* target) {
    Held document = hold(parse_toml(text));
    document.line = 0;  // a missing table has no place
    HeldInput input(document);
    input.tells_path = true;
    input.hides_secrets = true;
    Reader(input).read(shape, target);
}

}  // namespace detail
}  // namespace qv::record
