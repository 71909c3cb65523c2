#include "config/toml_text.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <sstream>
#include <vector>

#include "base/error.h"
#include "base/text.h"
#include "record/toml_document.h"

// toml++ has a writer too, but it turns 0.33 into 0.33000000000000002, in a file that people edit.
namespace qv {

namespace {

constexpr std::size_t list_line_limit = 100;

Json to_json_value(const toml::node& node) {
    Json value;
    node.visit([&](const auto& typed) {
        if constexpr (toml::is_table<decltype(typed)>) {
            value = Json::object();
            for (const auto& [key, member] : typed)
                value[std::string(key.str())] = to_json_value(member);
        } else if constexpr (toml::is_array<decltype(typed)>) {
            value = Json::array();
            for (const toml::node& element : typed) value.push_back(to_json_value(element));
        } else if constexpr (toml::is_chronological<decltype(typed)>) {
            std::ostringstream text;
            text << typed.get();
            const std::string bytes = text.str();
            value = Json::binary({bytes.begin(), bytes.end()});
        } else {
            value = typed.get();
        }
    });
    return value;
}

std::string quote(std::string_view text) {
    std::string out = "\"";
    for (const char c : text) {
        const auto code = static_cast<unsigned char>(c);
        if (c == '"' || c == '\\') {
            out += '\\';
            out += c;
        } else if (c == '\n') {
            out += "\\n";
        } else if (c == '\t') {
            out += "\\t";
        } else if (code < 0x20 || code == 0x7f) {
            out += fmt::format("\\u{:04X}", code);
        } else {
            out += c;
        }
    }
    return out + '"';
}

std::string key_text(std::string_view key) {
    constexpr std::string_view bare =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";
    const bool is_bare = !key.empty() && key.find_first_not_of(bare) == std::string_view::npos;
    return is_bare ? std::string(key) : quote(key);
}

std::string number_text(double number) {
    if (std::isnan(number)) return "nan";
    if (std::isinf(number)) return number < 0 ? "-inf" : "inf";
    return Json(number).dump();  // the shortest text that reads back as the same number
}

std::string value_text(const Json& value);

std::string list_text(const Json& list) {
    std::vector<std::string> parts;
    std::size_t length = 0;
    for (const Json& element : list) {
        parts.push_back(value_text(element));
        length += parts.back().size() + 2;
    }
    if (parts.empty()) return "[]";
    if (length <= list_line_limit) return "[" + join(parts, ", ") + "]";
    return "[\n    " + join(parts, ",\n    ") + ",\n]";
}

std::string inline_table_text(const Json& table) {
    std::vector<std::string> parts;
    for (const auto& [key, value] : table.items()) {
        if (!value.is_null()) parts.push_back(key_text(key) + " = " + value_text(value));
    }
    return parts.empty() ? "{}" : "{ " + join(parts, ", ") + " }";
}

std::string value_text(const Json& value) {
    switch (value.type()) {
        case Json::value_t::boolean:
            return value.get<bool>() ? "true" : "false";
        case Json::value_t::number_float:
            return number_text(value.get<double>());
        case Json::value_t::number_unsigned:
            if (value.get<std::uint64_t>() > std::numeric_limits<std::int64_t>::max()) break;
            [[fallthrough]];
        case Json::value_t::number_integer:
            return fmt::to_string(value.get<std::int64_t>());
        case Json::value_t::string:
            return quote(value.get_ref<const std::string&>());
        case Json::value_t::binary:
            return {value.get_binary().begin(), value.get_binary().end()};
        case Json::value_t::array:
            return list_text(value);
        case Json::value_t::object:
            return inline_table_text(value);
        default:
            break;
    }
    throw Error("a configuration file cannot hold the value {}", value.dump());
}

bool is_list_of_tables(const Json& value) {
    return value.is_array() && !value.empty() &&
           std::all_of(value.begin(), value.end(), [](const Json& e) { return e.is_object(); });
}

// Scalars come first, because everything after a table header belongs to that table.
void write_table(std::string& out, const std::string& path, const Json& table) {
    for (const auto& [key, value] : table.items()) {
        if (value.is_null() || value.is_object() || is_list_of_tables(value)) continue;
        out += key_text(key) + " = " + value_text(value) + "\n";
    }
    for (const auto& [key, value] : table.items()) {
        const std::string name = path.empty() ? key_text(key) : path + "." + key_text(key);
        const auto open = [&](std::string_view before, std::string_view after,
                              const Json& content) {
            if (!out.empty()) out += '\n';
            out += fmt::format("{}{}{}\n", before, name, after);
            write_table(out, name, content);
        };
        if (value.is_object()) {
            open("[", "]", value);
        } else if (is_list_of_tables(value)) {
            for (const Json& element : value) open("[[", "]]", element);
        }
    }
}

}  // namespace

Json parse_toml_document(std::string_view text) {
    return to_json_value(record::parse_toml(text));
}

std::string toml_text(const Json& document) {
    std::string out;
    write_table(out, "", document);
    return out;
}

}  // namespace qv
