#include "record/buffered.h"

#include <fmt/format.h>

#include "record/plain.h"

namespace qv::record {

std::string Found::described() const {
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
            std::string description = "string ";
            append_quoted(description, text);
            return description;
        }
        case Kind::List:
            return "sequence";
        case Kind::Object:
            return "map";
    }
    return {};
}

std::string path_text(const Step* last) {
    if (!last) return {};
    std::string path = path_text(last->before);
    if (last->is_element) return path + fmt::format("[{}]", last->index);
    if (!path.empty()) path += '.';
    return path.append(last->key);
}

Held hold(const Json& value) {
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
            Held::List list;
            for (const Json& element : value) list.push_back(hold(element));
            return {std::move(list)};
        }
        case Json::value_t::object: {
            Held::Members members;
            for (const auto& [key, member] : value.items()) members.emplace_back(key, hold(member));
            return {std::move(members)};
        }
        default:
            return {};
    }
}

Json generic(const Held& value) {
    const Found found = HeldInput(value).next();
    switch (found.kind) {
        case Found::Kind::Null:
            return nullptr;
        case Found::Kind::Boolean:
            return found.boolean;
        case Found::Kind::Integer:
            return found.integer;
        case Found::Kind::Negative:
            return found.negative;
        case Found::Kind::Float:
            return found.real;
        case Found::Kind::Text:
            return found.text;
        case Found::Kind::List: {
            Json::array_t list;
            for (const Held& element : std::get<Held::List>(value.value)) {
                list.push_back(generic(element));
            }
            return list;
        }
        case Found::Kind::Object: {
            Json::object_t object;
            for (const auto& [key, member] : std::get<Held::Members>(value.value)) {
                object[key] = generic(member);
            }
            return object;
        }
    }
    return nullptr;
}

Found HeldInput::next() const {
    using Kind = Found::Kind;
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

bool HeldInput::next_element() {
    auto& [whole, next] = open_.back();
    const auto& list = std::get<Held::List>(whole->value);
    if (next == list.size()) return leave();
    at_ = &list[next++];
    return true;
}

bool HeldInput::next_key(std::string_view& key) {
    auto& [whole, next] = open_.back();
    const auto& members = std::get<Held::Members>(whole->value);
    if (next == members.size()) return leave();
    key = members[next].first;
    at_ = &members[next++].second;
    return true;
}

void HeldInput::end_list() {
    const auto [whole, next] = open_.back();
    leave();
    const std::size_t size = std::get<Held::List>(whole->value).size();
    if (size == next) return;
    unfit(fmt::format("invalid length {}, expected {} element{} in sequence", size, next,
                      next == 1 ? "" : "s"));
}

bool HeldInput::leave() {
    at_ = open_.back().whole;
    open_.pop_back();
    return false;
}

void HeldInput::unfit(std::string reason) const {
    throw ReadError(ReadError::Kind::Data, tells_path ? path_text(trail) : "", std::move(reason),
                    at_->line, at_->column);
}

}  // namespace qv::record
