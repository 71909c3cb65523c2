#include "record/buffered.h"

#include <fmt/format.h>

#include "record/plain.h"

namespace qv::record {

std::string Token::description() const {
    switch (kind) {
        case Kind::Null:
            return "null";
        case Kind::Boolean:
            return boolean ? "boolean `true`" : "boolean `false`";
        case Kind::Integer:
            return fmt::format("integer `{}`", integer);
        case Kind::Negative:
            return fmt::format("integer `{}`", negative);
        case Kind::Float:
            return fmt::format("floating point `{}`", plain_float_text(real));
        case Kind::Text: {
            std::string quoted = "string ";
            append_quoted(quoted, text);
            return quoted;
        }
        case Kind::List:
            return "sequence";
        case Kind::Object:
            return "map";
    }
    return {};
}

std::string path_text(const PathSegment* last) {
    if (!last) return {};
    std::string path = path_text(last->before);
    if (last->is_element) return path + fmt::format("[{}]", last->index);
    if (!path.empty()) path += '.';
    return path.append(last->key);
}

BufferedValue buffer_value(const Json& value) {
    switch (value.type()) {
        case Json::value_t::boolean:
            return {value.get<bool>()};
        case Json::value_t::number_unsigned:
            return {value.get<std::uint64_t>()};
        case Json::value_t::number_integer: {
            const auto number = value.get<std::int64_t>();
            if (number >= 0) return {static_cast<std::uint64_t>(number)};
            return {number};
        }
        case Json::value_t::number_float:
            return {value.get<double>()};
        case Json::value_t::string:
            return {value.get_ref<const std::string&>()};
        case Json::value_t::array: {
            BufferedValue::List list;
            for (const Json& element : value) list.push_back(buffer_value(element));
            return {std::move(list)};
        }
        case Json::value_t::object: {
            BufferedValue::Members members;
            for (const auto& [key, member] : value.items())
                members.emplace_back(key, buffer_value(member));
            return {std::move(members)};
        }
        default:
            return {};
    }
}

Json to_json_value(const BufferedValue& value) {
    const Token found = BufferedInput(value).next();
    switch (found.kind) {
        case Token::Kind::Null:
            return nullptr;
        case Token::Kind::Boolean:
            return found.boolean;
        case Token::Kind::Integer:
            return found.integer;
        case Token::Kind::Negative:
            return found.negative;
        case Token::Kind::Float:
            return found.real;
        case Token::Kind::Text:
            return found.text;
        case Token::Kind::List: {
            Json::array_t list;
            for (const BufferedValue& element : std::get<BufferedValue::List>(value.value)) {
                list.push_back(to_json_value(element));
            }
            return list;
        }
        case Token::Kind::Object: {
            Json::object_t object;
            for (const auto& [key, member] : std::get<BufferedValue::Members>(value.value)) {
                object[key] = to_json_value(member);
            }
            return object;
        }
    }
    return nullptr;
}

Token BufferedInput::next() const {
    using Kind = Token::Kind;
    switch (at_->value.index()) {
        case 0:
            return {Kind::Null};
        case 1:
            return {.kind = Kind::Boolean, .boolean = std::get<1>(at_->value)};
        case 2:
            return {.kind = Kind::Integer, .integer = std::get<2>(at_->value)};
        case 3:
            return {.kind = Kind::Negative, .negative = std::get<3>(at_->value)};
        case 4:
            return {.kind = Kind::Float, .real = std::get<4>(at_->value)};
        case 5:
            return {.kind = Kind::Text, .text = std::get<5>(at_->value)};
        case 6:
            return {Kind::List};
        default:
            return {Kind::Object};
    }
}

bool BufferedInput::next_element() {
    auto& [container, next] = open_.back();
    const auto& list = std::get<BufferedValue::List>(container->value);
    if (next == list.size()) return leave();
    at_ = &list[next++];
    return true;
}

bool BufferedInput::next_key(std::string_view& key) {
    auto& [container, next] = open_.back();
    const auto& members = std::get<BufferedValue::Members>(container->value);
    if (next == members.size()) return leave();
    key = members[next].first;
    at_ = &members[next++].second;
    return true;
}

void BufferedInput::end_list() {
    const auto [container, next] = open_.back();
    leave();
    const std::size_t size = std::get<BufferedValue::List>(container->value).size();
    if (size == next) return;
    fail_mismatch(fmt::format("invalid length {}, expected {} element{} in sequence", size, next,
                              next == 1 ? "" : "s"));
}

bool BufferedInput::leave() {
    at_ = open_.back().container;
    open_.pop_back();
    return false;
}

void BufferedInput::fail_mismatch(std::string reason) const {
    throw ReadError(ReadError::Kind::Data, reports_path ? path_text(current_path) : "",
                    std::move(reason), at_->line, at_->column);
}

}  // namespace qv::record
