#include "record/text_input.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "base/text.h"

namespace qv::record {
namespace {

bool is_digit(int c) {
    return c >= '0' && c <= '9';
}

}  // namespace

Found::Kind TextInput::peek() {
    using Kind = Found::Kind;
    const int c = next_byte();
    switch (c) {
        case '"':
            return Kind::Text;
        case '{':
            return Kind::Object;
        case '[':
            return Kind::List;
        case 't':
        case 'f':
            return Kind::Boolean;
        case 'n':
            return Kind::Null;
        case end:
            syntax("EOF while parsing a value", read_);
        default:
            return is_digit(c) || c == '-' ? Kind::Integer : (no_value(), Kind::Null);
    }
}

Found TextInput::next() {
    using Kind = Found::Kind;
    const Kind kind = peek();
    switch (kind) {
        case Kind::Text:
            return {.kind = kind, .text = string()};
        case Kind::Boolean: {
            const bool value = text_[read_] == 't';
            word(value ? "true" : "false");
            return {.kind = kind, .boolean = value};
        }
        case Kind::Null:
            word("null");
            return {};
        case Kind::Integer:
            return number();
        default:
            return {kind};
    }
}

bool TextInput::take_null() {
    if (next_byte() != 'n') return false;
    word("null");
    return true;
}

Held TextInput::hold() {
    using Kind = Found::Kind;
    const Kind kind = peek();
    const Step* const before = trail;
    if (kind == Kind::List) {
        Held::List list;
        for (enter(); next_element();) {
            const Step step{before, {}, list.size(), true};
            trail = &step;
            list.push_back(hold());
            trail = before;
        }
        return {std::move(list)};
    }
    if (kind == Kind::Object) {
        Held::Members members;
        std::string_view key;
        for (enter(); next_key(key);) {
            members.emplace_back(key, Held{});
            const Step step{before, members.back().first};
            trail = &step;
            to_value();
            members.back().second = hold();
            trail = before;
        }
        return {std::move(members)};
    }
    const Found found = next();
    switch (found.kind) {
        case Kind::Boolean:
            return {found.boolean};
        case Kind::Integer:
            return {found.integer};
        case Kind::Negative:
            return {found.negative};
        case Kind::Float:
            return {found.real};
        case Kind::Text:
            return {std::string(found.text)};
        default:
            return {};
    }
}

void TextInput::enter() {
    next_byte();
    if (depth_ == deepest) syntax("recursion limit exceeded", read_ + 1);
    open();
}

void TextInput::open() {
    ++read_;
    ++depth_;
    first_ = true;
}

bool TextInput::close() {
    ++read_;
    --depth_;
    first_ = false;
    return false;
}

bool TextInput::next_element() {
    const int c = next_byte();
    if (c == end) syntax("EOF while parsing a list", read_);
    if (c == ']') return close();
    if (first_) {
        first_ = false;
        return true;
    }
    if (c != ',') syntax("expected `,` or `]`", read_ + 1);
    ++read_;
    if (next_byte() == ']') syntax("trailing comma", read_ + 1);
    return true;
}

bool TextInput::next_key(std::string_view& key) {
    int c = next_byte();
    if (c == end) syntax("EOF while parsing an object", read_);
    if (c == '}') return close();
    if (!first_) {
        if (c != ',') syntax("expected `,` or `}`", read_ + 1);
        ++read_;
        c = next_byte();
        if (c == end) syntax("EOF while parsing a value", read_);
        if (c == '}') syntax("trailing comma", read_ + 1);
    }
    first_ = false;
    if (c != '"') syntax("key must be a string", read_ + 1);
    key = string();
    return true;
}

void TextInput::to_value() {
    const int c = next_byte();
    if (c == end) syntax("EOF while parsing an object", read_);
    if (c != ':') syntax("expected `:`", read_ + 1);
    ++read_;
}

void TextInput::skip_member() {
    to_value();
    skips_ = true;
    std::vector<bool> objects;  // for every bracket that is open: whether it is an object
    while (true) {
        const Found::Kind kind = next().kind;
        if (kind == Found::Kind::List || kind == Found::Kind::Object) {
            open();
            objects.push_back(kind == Found::Kind::Object);
        }
        // On to the next value inside, closing what ends here.
        while (true) {
            if (objects.empty()) {
                skips_ = false;
                return;
            }
            std::string_view key;
            if (objects.back() ? next_key(key) : next_element()) break;
            objects.pop_back();
        }
        if (objects.back()) to_value();
    }
}

void TextInput::end_list() {
    int c = next_byte();
    if (c == ']') {
        close();
        return;
    }
    if (c == end) syntax("EOF while parsing a list", read_);
    if (c == ',') {
        ++read_;
        c = next_byte();
        if (c == end) syntax("EOF while parsing a value", read_);
        if (c == ']') syntax("trailing comma", read_ + 1);
    }
    syntax("trailing characters", read_ + 1);
}

void TextInput::next_only_key(std::string_view& key) {
    if (next_byte() == '}') no_value();
    next_key(key);
}

void TextInput::end_object() {
    const int c = next_byte();
    if (c == end) syntax("EOF while parsing an object", read_);
    if (c != '}') no_value();
    close();
}

void TextInput::end_text() {
    if (next_byte() != end) syntax("trailing characters", read_ + 1);
}

int TextInput::next_byte() {
    for (; read_ < text_.size(); ++read_) {
        const char c = text_[read_];
        if (c != ' ' && c != '\n' && c != '\t' && c != '\r') return static_cast<unsigned char>(c);
    }
    return end;
}

std::string_view TextInput::string() {
    const std::size_t start = ++read_;
    unsigned char bits = 0;
    for (; read_ < text_.size(); ++read_) {
        const auto c = static_cast<unsigned char>(text_[read_]);
        if (c == '"') {
            const std::string_view found = text_.substr(start, read_++ - start);
            if (bits >= 0x80 && !is_utf8(found)) syntax("invalid unicode code point", read_);
            return found;
        }
        if (c == '\\' || c < 0x20) return string_with_escapes(start);
        bits |= c;
    }
    syntax("EOF while parsing a string", read_);
}

// Continues after the plain beginning of a string.
std::string_view TextInput::string_with_escapes(std::size_t start) {
    unescaped_.assign(text_, start, read_ - start);
    while (read_ < text_.size()) {
        const auto c = static_cast<unsigned char>(text_[read_++]);
        if (c == '"') {
            if (!is_utf8(unescaped_)) syntax("invalid unicode code point", read_);
            return unescaped_;
        }
        if (c < 0x20) {
            syntax("control character (\\u0000-\\u001F) found while parsing a string", read_);
        }
        if (c == '\\') {
            escape();
        } else {
            unescaped_ += static_cast<char>(c);
        }
    }
    syntax("EOF while parsing a string", read_);
}

void TextInput::escape() {
    if (read_ == text_.size()) syntax("EOF while parsing a string", read_);
    const char c = text_[read_++];
    switch (c) {
        case '"':
        case '\\':
        case '/':
            unescaped_ += c;
            return;
        case 'b':
            unescaped_ += '\b';
            return;
        case 'f':
            unescaped_ += '\f';
            return;
        case 'n':
            unescaped_ += '\n';
            return;
        case 'r':
            unescaped_ += '\r';
            return;
        case 't':
            unescaped_ += '\t';
            return;
        case 'u':
            break;
        default:
            syntax("invalid escape", read_);
    }
    unsigned code = hex_digits();
    if (skips_) return;
    if (code >= 0xdc00 && code < 0xe000) syntax("invalid escape", read_);
    if (code >= 0xd800 && code < 0xdc00) {  // the first half of a pair
        if (text_.substr(read_, 2) != "\\u") syntax("invalid escape", read_);
        read_ += 2;
        const unsigned second = hex_digits();
        if (second < 0xdc00 || second >= 0xe000) syntax("invalid escape", read_);
        code = 0x10000 + ((code - 0xd800) << 10) + (second - 0xdc00);
    }
    append_utf8(unescaped_, code);
}

unsigned TextInput::hex_digits() {
    unsigned code = 0;
    for (int i = 0; i < 4; ++i) {
        if (read_ == text_.size()) syntax("EOF while parsing a string", read_);
        const char c = text_[read_++];
        unsigned digit = 0;
        if (std::from_chars(&c, &c + 1, digit, 16).ec != std::errc{})
            syntax("invalid escape", read_);
        code = code * 16 + digit;
    }
    return code;
}

Found TextInput::number() {
    using Kind = Found::Kind;
    const std::size_t start = read_;
    const bool is_negative = text_[read_] == '-';
    if (is_negative) ++read_;
    const std::size_t first_digit = read_;
    digits();
    if (text_[first_digit] == '0' && read_ > first_digit + 1)
        syntax("invalid number", first_digit + 2);

    const char after = read_ < text_.size() ? text_[read_] : ' ';
    if (after == '.' || after == 'e' || after == 'E') return float_from(start);

    const char* const last = text_.data() + read_;
    std::uint64_t integer = 0;
    if (std::from_chars(text_.data() + first_digit, last, integer).ec != std::errc{}) {
        return float_from(start);
    }
    if (!is_negative || integer == 0) return {.kind = Kind::Integer, .integer = integer};
    if (integer > std::uint64_t{1} << 63) return float_from(start);
    return {.kind = Kind::Negative, .negative = static_cast<std::int64_t>(0 - integer)};
}

void TextInput::digits() {
    if (read_ == text_.size()) syntax("EOF while parsing a value", read_);
    if (!is_digit(text_[read_])) syntax("invalid number", read_ + 1);
    while (read_ < text_.size() && is_digit(text_[read_])) ++read_;
}

// A number with a fraction or an exponent, or an integer beyond 64 bits, whose integer part was
// read.
Found TextInput::float_from(std::size_t start) {
    if (read_ < text_.size() && text_[read_] == '.') {
        ++read_;
        digits();
    }
    if (read_ < text_.size() && (text_[read_] == 'e' || text_[read_] == 'E')) {
        ++read_;
        if (read_ < text_.size() && (text_[read_] == '+' || text_[read_] == '-')) ++read_;
        digits();
    }
    if (skips_) return {.kind = Found::Kind::Float};
    double real = 0;
    const char* const last = text_.data() + read_;
    if (std::from_chars(text_.data() + start, last, real).ec != std::errc{}) {
        // Out of range: what is too small to be told from 0 is fine.
        real = std::strtod(std::string(text_.substr(start, read_ - start)).c_str(), nullptr);
        if (real > 1 || real < -1) syntax("number out of range", read_);
    }
    return {.kind = Found::Kind::Float, .real = real};
}

void TextInput::word(std::string_view word) {
    const std::string_view found = text_.substr(read_, word.size());
    if (found == word) {
        read_ += word.size();
        return;
    }
    if (word.starts_with(found)) syntax("EOF while parsing a value", text_.size());
    no_value();
}

void TextInput::no_value() {
    syntax("expected value", read_ + 1);
}

void TextInput::syntax(std::string reason, std::size_t read) const {
    fail(ReadError::Kind::Syntax, std::move(reason), read);
}

void TextInput::unfit(std::string reason) const {
    fail(ReadError::Kind::Data, std::move(reason), read_);
}

void TextInput::fail(ReadError::Kind kind, std::string reason, std::size_t read) const {
    const std::string_view before = text_.substr(0, read);
    const auto lines = static_cast<std::size_t>(std::ranges::count(before, '\n'));
    const std::size_t line_start = before.rfind('\n') + 1;  // 0 on the first line
    throw ReadError(kind, tells_path ? path_text(trail) : "", std::move(reason), lines + 1,
                    read - line_start);
}

}  // namespace qv::record
