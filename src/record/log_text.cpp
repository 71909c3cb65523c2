#include "record/log_text.h"

#include <fmt/format.h>

#include "base/time.h"
#include "record/json.h"
#include "record/plain.h"

namespace qv::record::detail {
namespace {

void write_list(std::string& out, const Shape& shape, const void* list) {
    out += '[';
    for (std::size_t i = 0; i < shape.count(list); ++i) {
        if (i > 0) out += ", ";
        write_log_text(out, *shape.element, shape.at(list, i));
    }
    out += ']';
}

void write_length(std::string& out, const Shape& shape, const void* value) {
    std::string json;
    if (shape.form != Shape::Form::Text) write_text(json, shape, value);
    const auto& text =
        shape.form == Shape::Form::Text ? *static_cast<const std::string*>(value) : json;
    out += fmt::format("<{} bytes>", text.size());
}

void write_record(std::string& out, const Shape& shape, const void* record) {
    out += shape.name;
    const char* before = " { ";
    for (const Member& member : shape.members) {
        out += before;
        out += member.key;
        out += ": ";
        if (member.is_secret) {
            out += "***";
        } else if (member.masked) {
            append_quoted(out, member.masked(record));
        } else if (member.logs_length) {
            write_length(out, *member.shape, part(record, member));
        } else {
            write_log_text(out, *member.shape, part(record, member));
        }
        before = ", ";
    }
    if (!shape.members.empty()) out += " }";
}

void write_union(std::string& out, const Shape& shape, const void* it) {
    const UnionKind& kind = shape.kinds[shape.kind_index(it)];
    if (!kind.content) {
        out += kind.name;
    } else if (!kind.content->has_array_form) {  // fields of its own, under its own name
        write_log_text(out, *kind.content, kind.get(it));
    } else {
        out += kind.name;
        out += '(';
        write_log_text(out, *kind.content, kind.get(it));
        out += ')';
    }
}

}  // namespace

void write_log_text(std::string& out, const Shape& shape, const void* value) {
    using Form = Shape::Form;
    switch (shape.form) {
        case Form::Boolean:
            out += load<bool>(value) ? "true" : "false";
            break;
        case Form::Signed:
            out += fmt::to_string(load_signed(value, shape.size));
            break;
        case Form::Unsigned:
            out += fmt::to_string(load_unsigned(value, shape.size));
            break;
        case Form::Float: {
            const std::string text = float_text(value, shape.size);
            out += text.empty() ? "not finite" : text;
            break;
        }
        case Form::Text:
            append_quoted(out, *static_cast<const std::string*>(value));
            break;
        case Form::Time:
            out += rfc3339(*static_cast<const Time*>(value));
            break;
        case Form::Word: {
            std::string word(shape.words.at(load_unsigned(value, shape.size)));
            if (word[0] >= 'a' && word[0] <= 'z') word[0] -= 'a' - 'A';
            out += word;
            break;
        }
        case Form::Generic:
            out += to_json(*static_cast<const Json*>(value));
            break;
        case Form::Optional:
            if (shape.count(value) == 0) {
                out += "None";
            } else {
                out += "Some(";
                write_log_text(out, *shape.element, shape.at(value, 0));
                out += ')';
            }
            break;
        case Form::List:
            write_list(out, shape, value);
            break;
        case Form::Record:
            write_record(out, shape, value);
            break;
        case Form::Union:
            write_union(out, shape, value);
            break;
    }
}

}  // namespace qv::record::detail
