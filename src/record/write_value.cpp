#include <charconv>

#include "base/time.h"
#include "record/json.h"
#include "record/plain.h"

namespace qv::record::detail {
namespace {

std::string utf8(std::string_view text) {
    std::string repaired;
    return std::string(as_utf8(text, repaired));
}

// A 32-bit number keeps its short text: 0.1, not 0.10000000149011612.
Json make_number(const Shape& shape, const void* value) {
    const std::string text = float_text(value, shape.size);
    if (text.empty()) return nullptr;
    double number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

Json make_list(const Shape& shape, const void* list) {
    Json::array_t items;
    for (std::size_t i = 0; i < shape.count(list); ++i) {
        items.push_back(make_value(*shape.element, shape.at(list, i)));
    }
    return items;
}

Json make_record(const Shape& shape, const void* record) {
    Json::object_t members;
    for (const Member& member : shape.members) {
        const void* value = part(record, member);
        if (is_omitted(member, value)) continue;
        members.emplace(member.key, make_value(*member.shape, value));
    }
    return members;
}

Json make_union(const Shape& shape, const void* it) {
    const UnionKind& kind = shape.kinds[shape.kind_index(it)];
    Json::object_t members;
    members.emplace(shape.tag, kind.name);
    if (kind.content) members.emplace(shape.content, make_value(*kind.content, kind.get(it)));
    return members;
}

}  // namespace

Json make_value(const Shape& shape, const void* value) {
    using Form = Shape::Form;
    switch (shape.form) {
        case Form::Boolean:
            return load<bool>(value);
        case Form::Signed:
            return load_signed(value, shape.size);
        case Form::Unsigned:
            return load_unsigned(value, shape.size);
        case Form::Float:
            return make_number(shape, value);
        case Form::Text:
            return utf8(*static_cast<const std::string*>(value));
        case Form::Time:
            return rfc3339(*static_cast<const Time*>(value));
        case Form::Word:
            return shape.words.at(load_unsigned(value, shape.size));
        case Form::Generic:
            return *static_cast<const Json*>(value);
        case Form::Optional:
            return shape.count(value) == 0 ? Json(nullptr)
                                           : make_value(*shape.element, shape.at(value, 0));
        case Form::List:
            return make_list(shape, value);
        case Form::Record:
            return make_record(shape, value);
        case Form::Union:
            return make_union(shape, value);
    }
    return nullptr;
}

}  // namespace qv::record::detail
