#include "record/toml.h"

#include <sstream>

#include "record/reader.h"
#include "record/toml_document.h"

namespace qv::record {

toml::table parse_toml(std::string_view text) {
    try {
        return toml::parse(text);
    } catch (const toml::parse_error& error) {
        // This is the only message that quotes a whole value, which may be a password.
        const bool quotes = error.description().ends_with("is not representable in 64 bits");
        const auto& at = error.source().begin;
        throw ReadError(ReadError::Kind::Syntax, "",
                        std::string(quotes ? "integer out of range" : error.description()), at.line,
                        at.column);
    }
}

namespace detail {
namespace {

BufferedValue buffer_value(const toml::node& node) {
    BufferedValue buffered;
    node.visit([&](const auto& typed) {
        if constexpr (toml::is_table<decltype(typed)>) {
            BufferedValue::Members members;
            for (const auto& [key, member] : typed)
                members.emplace_back(key.str(), buffer_value(member));
            buffered.value = std::move(members);
        } else if constexpr (toml::is_array<decltype(typed)>) {
            BufferedValue::List list;
            for (const toml::node& element : typed) list.push_back(buffer_value(element));
            buffered.value = std::move(list);
        } else if constexpr (toml::is_integer<decltype(typed)>) {
            const std::int64_t number = typed.get();
            if (number < 0)
                buffered.value = number;
            else
                buffered.value = static_cast<std::uint64_t>(number);
        } else if constexpr (toml::is_date<decltype(typed)> || toml::is_time<decltype(typed)> ||
                             toml::is_date_time<decltype(typed)>) {
            std::ostringstream text;
            text << typed.get();
            buffered.value = text.str();
        } else {
            buffered.value = typed.get();
        }
    });
    buffered.line = node.source().begin.line;
    buffered.column = node.source().begin.column;
    return buffered;
}

}  // namespace

void read_toml(std::string_view text, const Shape& shape, void* target) {
    BufferedValue document = buffer_value(parse_toml(text));
    document.line = 0;  // a missing table has no position
    BufferedInput input(document);
    input.reports_path = true;
    input.hides_secrets = true;
    Reader(input).read(shape, target);
}

}  // namespace detail
}  // namespace qv::record
