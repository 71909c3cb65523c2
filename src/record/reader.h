#pragma once

#include <algorithm>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/time.h"
#include "record/buffered.h"
#include "record/plain.h"

namespace qv::record {

// Deserializes from JSON text (TextInput) or from a buffered value (BufferedInput). For
// compatibility with peers, buffered values are treated slightly more leniently: see read_word()
// and read_kind().
template <class Input>
class Reader {
public:
    explicit Reader(Input& input) : in_(input) {}

    // `target` is a default-constructed value of the type that `shape` describes.
    void read(const Shape& shape, void* target) {
        using Form = Shape::Form;
        switch (shape.form) {
            case Form::Optional:
                shape.clear(target);
                if (!in_.take_null()) read(*shape.element, shape.add(target));
                break;
            case Form::List:
                read_list(shape, target);
                break;
            case Form::Record:
                read_record(shape, target);
                break;
            case Form::Union:
                read_union(shape, target);
                break;
            case Form::Word:
                store(target, shape.size, read_word(shape.words));
                break;
            case Form::Generic:
                *static_cast<Json*>(target) = to_json_value(in_.buffer_value());
                break;
            default:
                read_scalar(shape, target);
        }
    }

    // As read() for a record, but its array form may go on after the record's last field.
    void read_head(const Shape& shape, void* record) {
        if (in_.peek() != Kind::List) return read(shape, record);
        read_elements(shape, record);
    }

private:
    template <class>
    friend class Reader;
    using Kind = Token::Kind;

    // Appends a segment to the error path while it exists. Everything inside a secret is secret
    // too.
    class PathScope {
    public:
        PathScope(Input& in, std::string_view key, bool is_secret = false)
            : in_(in), segment_{in.current_path, key, 0, false, is_secret || is_inside_secret()} {
            in_.current_path = &segment_;
        }
        PathScope(Input& in, std::size_t index)
            : in_(in), segment_{in.current_path, {}, index, true, is_inside_secret()} {
            in_.current_path = &segment_;
        }
        ~PathScope() { in_.current_path = segment_.before; }
        PathScope(const PathScope&) = delete;
        PathScope& operator=(const PathScope&) = delete;

    private:
        bool is_inside_secret() const { return in_.current_path && in_.current_path->is_secret; }

        Input& in_;
        PathSegment segment_;
    };

    [[noreturn]] void invalid_type(const Token& found, std::string_view expected) {
        // A multi-line string may contain a secret because of a missing quotation mark.
        const bool is_hidden =
            in_.hides_secrets && ((in_.current_path && in_.current_path->is_secret) ||
                                  found.text.find('\n') != std::string_view::npos);
        in_.fail_mismatch(fmt::format("invalid type: {}, expected {}",
                                      is_hidden ? "***" : found.description(), expected));
    }

    void read_scalar(const Shape& shape, void* target) {
        using Form = Shape::Form;
        const Token found = in_.next();
        switch (shape.form) {
            case Form::Boolean:
                if (found.kind != Kind::Boolean) break;
                *static_cast<bool*>(target) = found.boolean;
                return;
            case Form::Signed:
            case Form::Unsigned:
                if (found.kind != Kind::Integer && found.kind != Kind::Negative) break;
                return read_integer(shape, found, target);
            case Form::Float: {
                double number = found.real;
                if (found.kind == Kind::Integer)
                    number = static_cast<double>(found.integer);
                else if (found.kind == Kind::Negative)
                    number = static_cast<double>(found.negative);
                else if (found.kind != Kind::Float)
                    break;
                if (shape.size == sizeof(float))
                    *static_cast<float*>(target) = static_cast<float>(number);
                else
                    *static_cast<double*>(target) = number;
                return;
            }
            case Form::Text:
                if (found.kind != Kind::Text) break;
                static_cast<std::string*>(target)->assign(found.text);
                return;
            case Form::Time: {
                if (found.kind != Kind::Text) break;
                std::string error;
                const auto time = parse_rfc3339(found.text, &error);
                if (!time) in_.fail_mismatch(error);
                *static_cast<Time*>(target) = *time;
                return;
            }
            default:
                break;
        }
        invalid_type(found, shape.expected);
    }

    void read_integer(const Shape& shape, const Token& found, void* target) {
        const std::uint64_t highest = max_value_of(shape);
        const bool fits = found.kind == Kind::Integer
                              ? found.integer <= highest
                              : shape.form == Shape::Form::Signed &&
                                    found.negative >= -static_cast<std::int64_t>(highest) - 1;
        if (!fits) {
            in_.fail_mismatch(
                fmt::format("invalid value: {}, expected {}", found.description(), shape.expected));
        }
        store(target, shape.size,
              found.kind == Kind::Integer ? found.integer
                                          : static_cast<std::uint64_t>(found.negative));
    }

    void read_list(const Shape& shape, void* list) {
        if (in_.peek() != Kind::List) invalid_type(in_.next(), shape.expected);
        shape.clear(list);
        in_.enter();
        for (std::size_t i = 0; in_.next_element(); ++i) {
            const PathScope scope(in_, i);
            read(*shape.element, shape.add(list));
        }
    }

    void read_record(const Shape& shape, void* record) {
        const Kind kind = in_.peek();
        if (kind == Kind::Object) {
            read_members(shape, record);
        } else if (kind == Kind::List && shape.has_array_form) {
            read_array_form(shape, record);
        } else {
            invalid_type(in_.next(), shape.expected);
        }
    }

    void read_members(const Shape& shape, void* record) {
        const std::vector<Member>& members = shape.members;
        std::uint64_t seen = 0;
        std::size_t next = 0;  // most writers keep the order of the table
        in_.enter();
        for (std::string_view key; in_.next_key(key);) {
            if (next >= members.size() || members[next].key != key) {
                next = 0;
                while (next < members.size() && members[next].key != key) ++next;
            }
            if (next == members.size()) {
                in_.skip_member();
                continue;
            }
            const std::uint64_t bit = std::uint64_t{1} << next;
            if (seen & bit) in_.fail_mismatch(fmt::format("duplicate field `{}`", key));
            seen |= bit;
            const Member& member = members[next++];
            const PathScope scope(in_, member.key, member.is_secret);
            in_.to_value();
            read_member(member, record);
        }
        for (std::size_t i = 0; i < members.size(); ++i) {
            if (!(seen >> i & 1) && is_required(members[i])) missing(members[i].key);
        }
    }

    void read_member(const Member& member, void* record) {
        if (member.is_object && in_.peek() != Kind::Object &&
            !(in_.peek() == Kind::Null && member.shape->form == Shape::Form::Optional)) {
            invalid_type(in_.next(), "a map");
        }
        read(*member.shape, part(record, member));
    }

    void read_array_form(const Shape& shape, void* record) {
        if (read_elements(shape, record)) in_.end_list();
    }

    // Returns false if the list ended before the record's last field.
    bool read_elements(const Shape& shape, void* record) {
        in_.enter();
        for (std::size_t i = 0; i < shape.members.size(); ++i) {
            if (!in_.next_element()) {
                check_rest(shape, i);
                return false;
            }
            const PathScope scope(in_, i);
            read_member(shape.members[i], record);
        }
        return true;
    }

    // Fields from `first` on may be left off the array form only when they have a default.
    void check_rest(const Shape& shape, std::size_t first) {
        const std::size_t size = shape.members.size();
        while (first < size && shape.members[first].has_default) ++first;
        if (first == size) return;
        in_.fail_mismatch(fmt::format("invalid length {}, expected {} with {} element{}", first,
                                      shape.expected, size, size == 1 ? "" : "s"));
    }

    [[noreturn]] void missing(std::string_view key) {
        in_.fail_mismatch(fmt::format("missing field `{}`", key));
    }

    void read_union(const Shape& shape, void* it) {
        const Kind kind = in_.peek();
        if (kind == Kind::Object) {
            read_tagged(shape, it);
        } else if (kind == Kind::List) {
            read_pair(shape, it);
        } else {
            invalid_type(in_.next(), shape.expected);
        }
    }

    // {"tag": NAME, "content": …}, in either order.
    void read_tagged(const Shape& shape, void* it) {
        const UnionKind* kind = nullptr;
        std::optional<BufferedValue> early;  // content before its tag
        bool has_content = false;
        in_.enter();
        for (std::string_view key; in_.next_key(key);) {
            const bool is_tag = key == shape.tag;
            if (!is_tag && key != shape.content) {
                in_.skip_member();
                continue;
            }
            if (is_tag ? kind != nullptr : has_content) {
                in_.fail_mismatch(fmt::format("duplicate field `{}`", key));
            }
            if (is_tag) {
                {
                    const PathScope scope(in_, shape.tag);
                    in_.to_value();
                    kind = &shape.kinds[read_word(shape.words)];
                }
                if (early) read_buffered_content(*kind, *early, it);
            } else {
                const PathScope scope(in_, shape.content);
                in_.to_value();
                has_content = true;
                if (kind) {
                    read_content(*kind, it);
                } else {
                    early = in_.buffer_value();
                }
            }
        }
        if (!kind) missing(shape.tag);
        if (has_content) return;
        if (kind->content) missing(shape.content);
        kind->make(it);
    }

    // [NAME, content]
    void read_pair(const Shape& shape, void* it) {
        const auto too_short = [&](int length) {
            in_.fail_mismatch(
                fmt::format("invalid length {}, expected {}", length, shape.expected));
        };
        in_.enter();
        if (!in_.next_element()) too_short(0);
        const UnionKind* kind = nullptr;
        {
            const PathScope scope(in_, 0);
            kind = &shape.kinds[read_kind(shape.words)];
        }
        if (!in_.next_element()) too_short(1);
        {
            const PathScope scope(in_, 1);
            read_content(*kind, it);
        }
        in_.end_list();
    }

    void read_content(const UnionKind& kind, void* it) {
        if (kind.content) {
            read(*kind.content, kind.make(it));
        } else if (in_.take_null()) {
            kind.make(it);
        } else {
            invalid_type(in_.next(), kind.expected);
        }
    }

    // An error in content that preceded its tag is reported at the tag.
    void read_buffered_content(const UnionKind& kind, const BufferedValue& content, void* it) {
        try {
            BufferedInput buffered(content);
            Reader<BufferedInput>(buffered).read_content(kind, it);
        } catch (const ReadError& error) {
            in_.fail_mismatch(error.reason());
        }
    }

    std::size_t index_of(std::string_view word, std::span<const std::string_view> words) {
        const auto found = std::ranges::find(words, word);
        if (found != words.end()) return static_cast<std::size_t>(found - words.begin());
        in_.fail_mismatch(
            fmt::format("unknown variant `{}`, expected {}", word, choice_text(words)));
    }

    // "word", or {"word": null}.
    std::size_t read_word(std::span<const std::string_view> words) {
        const Kind kind = in_.peek();
        if (kind == Kind::Text) return index_of(in_.next().text, words);
        if constexpr (Input::is_text) {
            if (kind != Kind::Object) in_.fail_expected_value();
        } else {
            if (kind != Kind::Object) invalid_type(in_.next(), "string or map");
            if (in_.members().size() != 1) {
                in_.fail_mismatch("invalid value: map, expected map with a single key");
            }
        }
        in_.enter();
        std::string_view key;
        in_.next_only_key(key);
        const std::size_t index = index_of(key, words);
        in_.to_value();
        if (!in_.take_null() && !is_empty_object()) invalid_type(in_.next(), "unit");
        in_.end_object();
        return index;
    }

    // The name of a kind in the array form; a buffered value may give its index instead.
    std::size_t read_kind(std::span<const std::string_view> names) {
        const Token found = in_.next();
        if (found.kind == Kind::Text) return index_of(found.text, names);
        if (Input::is_text || found.kind != Kind::Integer)
            invalid_type(found, "variant identifier");
        if (found.integer < names.size()) return found.integer;
        in_.fail_mismatch(fmt::format("invalid value: {}, expected variant index 0 <= i < {}",
                                      found.description(), names.size()));
    }

    bool is_empty_object() {
        if constexpr (Input::is_text) {
            return false;
        } else {
            return in_.peek() == Kind::Object && in_.members().empty();
        }
    }

    Input& in_;
};

}  // namespace qv::record
