#include "base/text.h"
#include "base/time.h"
#include "record/json.h"
#include "record/plain.h"

namespace qv::record::detail {
namespace {

class Writer {
public:
    Writer(std::string& out, bool indented) : out_(out), indented_(indented) {}

    void write(const Shape& shape, const void* value) {
        using Form = Shape::Form;
        switch (shape.form) {
            case Form::Boolean:
                out_ += load<bool>(value) ? "true" : "false";
                break;
            case Form::Signed:
                append(load_signed(value, shape.size));
                break;
            case Form::Unsigned:
                append(load_unsigned(value, shape.size));
                break;
            case Form::Float: {
                const std::string text = float_text(value, shape.size);
                out_ += text.empty() ? "null" : text;
                break;
            }
            case Form::Text:
                append_quoted(out_, *static_cast<const std::string*>(value));
                break;
            case Form::Time:
                append_quoted(out_, rfc3339(*static_cast<const Time*>(value)));
                break;
            case Form::Word:
                append_quoted(out_, shape.words.at(load_unsigned(value, shape.size)));
                break;
            case Form::Generic:
                write_generic(*static_cast<const Json*>(value));
                break;
            case Form::Optional:
                if (shape.count(value) == 0) {
                    out_ += "null";
                } else {
                    write(*shape.element, shape.at(value, 0));
                }
                break;
            case Form::List:
                write_list(shape, value);
                break;
            case Form::Record:
                write_record(shape, value);
                break;
            case Form::Union:
                write_union(shape, value);
                break;
        }
    }

private:
    void append(auto number) { fmt::format_to(std::back_inserter(out_), "{}", number); }

    void write_list(const Shape& shape, const void* list) {
        open('[');
        for (std::size_t i = 0; i < shape.count(list); ++i) {
            next();
            write(*shape.element, shape.at(list, i));
        }
        close(']');
    }

    void write_record(const Shape& shape, const void* record) {
        open('{');
        for (const Member& member : shape.members) {
            const void* value = part(record, member);
            if (is_omitted(member, value)) continue;
            key(member.key);
            write(*member.shape, value);
        }
        close('}');
    }

    void write_union(const Shape& shape, const void* it) {
        const UnionKind& kind = shape.kinds[shape.kind_index(it)];
        open('{');
        key(shape.tag);
        append_quoted(out_, kind.name);
        if (kind.content) {
            key(shape.content);
            write(*kind.content, kind.get(it));
        }
        close('}');
    }

    void write_generic(const Json& value) {
        const std::string text =
            value.dump(indented_ ? 2 : -1, ' ', false, Json::error_handler_t::replace);
        out_ += indented_ ? replace_all(text, "\n", line_break()) : text;
    }

    void open(char bracket) {
        out_ += bracket;
        first_ = true;
        ++depth_;
    }
    void next() {
        if (!first_) out_ += ',';
        if (indented_) out_ += line_break();
        first_ = false;
    }
    void key(std::string_view name) {
        next();
        append_quoted(out_, name);
        out_ += indented_ ? ": " : ":";
    }
    void close(char bracket) {
        --depth_;
        if (indented_ && !first_) out_ += line_break();
        out_ += bracket;
        first_ = false;
    }
    std::string line_break() const { return "\n" + std::string(2 * depth_, ' '); }

    std::string& out_;
    bool indented_;
    bool first_ = true;  // the innermost list or object is still empty
    std::size_t depth_ = 0;
};

}  // namespace

void write_text(std::string& out, const Shape& shape, const void* value) {
    Writer(out, false).write(shape, value);
}

std::string write_indented(const Shape& shape, const void* value) {
    std::string out;
    Writer(out, true).write(shape, value);
    return out;
}

}  // namespace qv::record::detail
