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

Token::Kind TextInput::peek() {
    using Kind = Token::Kind;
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
            fail_syntax("EOF while parsing a value", position_);
        default:
            return is_digit(c) || c == '-' ? Kind::Integer : (fail_expected_value(), Kind::Null);
    }
}

Token TextInput::next() {
    using Kind = Token::Kind;
    const Kind kind = peek();
    switch (kind) {
        case Kind::Text:
            return {.kind = kind, .text = string()};
        case Kind::Boolean: {
            const bool value = text_[position_] == 't';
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

BufferedValue TextInput::buffer_value() {
    using Kind = Token::Kind;
    const Kind kind = peek();
    const PathSegment* const before = current_path;
    if (kind == Kind::List) {
        BufferedValue::List list;
        for (enter(); next_element();) {
            const PathSegment step{before, {}, list.size(), true};
            current_path = &step;
            list.push_back(buffer_value());
            current_path = before;
        }
        return {std::move(list)};
    }
    if (kind == Kind::Object) {
        BufferedValue::Members members;
        std::string_view key;
        for (enter(); next_key(key);) {
            members.emplace_back(key, BufferedValue{});
            const PathSegment step{before, members.back().first};
            current_path = &step;
            to_value();
            members.back().second = buffer_value();
            current_path = before;
        }
        return {std::move(members)};
    }
    const Token found = next();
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
    if (depth_ == max_depth) fail_syntax("recursion limit exceeded", position_ + 1);
    open();
}

void TextInput::open() {
    ++position_;
    ++depth_;
    first_ = true;
}

bool TextInput::close() {
    ++position_;
    --depth_;
    first_ = false;
    return false;
}

bool TextInput::next_element() {
    const int c = next_byte();
    if (c == end) fail_syntax("EOF while parsing a list", position_);
    if (c == ']') return close();
    if (first_) {
        first_ = false;
        return true;
    }
    if (c != ',') fail_syntax("expected `,` or `]`", position_ + 1);
    ++position_;
    if (next_byte() == ']') fail_syntax("trailing comma", position_ + 1);
    return true;
}

bool TextInput::next_key(std::string_view& key) {
    int c = next_byte();
    if (c == end) fail_syntax("EOF while parsing an object", position_);
    if (c == '}') return close();
    if (!first_) {
        if (c != ',') fail_syntax("expected `,` or `}`", position_ + 1);
        ++position_;
        c = next_byte();
        if (c == end) fail_syntax("EOF while parsing a value", position_);
        if (c == '}') fail_syntax("trailing comma", position_ + 1);
    }
    first_ = false;
    if (c != '"') fail_syntax("key must be a string", position_ + 1);
    key = string();
    return true;
}

void TextInput::to_value() {
    const int c = next_byte();
    if (c == end) fail_syntax("EOF while parsing an object", position_);
    if (c != ':') fail_syntax("expected `:`", position_ + 1);
    ++position_;
}

void TextInput::skip_member() {
    to_value();
    skip_value();
}

void TextInput::skip_value() {
    skipping_ = true;
    std::vector<bool> objects;  // for every bracket that is open: whether it is an object
    while (true) {
        const Token::Kind kind = next().kind;
        if (kind == Token::Kind::List || kind == Token::Kind::Object) {
            open();
            objects.push_back(kind == Token::Kind::Object);
        }
        // Advance to the next nested value, closing the containers that end here.
        while (true) {
            if (objects.empty()) {
                skipping_ = false;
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
    if (c == end) fail_syntax("EOF while parsing a list", position_);
    if (c == ',') {
        ++position_;
        c = next_byte();
        if (c == end) fail_syntax("EOF while parsing a value", position_);
        if (c == ']') fail_syntax("trailing comma", position_ + 1);
    }
    fail_syntax("trailing characters", position_ + 1);
}

void TextInput::next_only_key(std::string_view& key) {
    if (next_byte() == '}') fail_expected_value();
    next_key(key);
}

void TextInput::end_object() {
    const int c = next_byte();
    if (c == end) fail_syntax("EOF while parsing an object", position_);
    if (c != '}') fail_expected_value();
    close();
}

void TextInput::end_text() {
    if (next_byte() != end) fail_syntax("trailing characters", position_ + 1);
}

int TextInput::next_byte() {
    for (; position_ < text_.size(); ++position_) {
        const char c = text_[position_];
        if (c != ' ' && c != '\n' && c != '\t' && c != '\r') return static_cast<unsigned char>(c);
    }
    return end;
}

std::string_view TextInput::string() {
    const std::size_t start = ++position_;
    unsigned char bits = 0;
    for (; position_ < text_.size(); ++position_) {
        const auto c = static_cast<unsigned char>(text_[position_]);
        if (c == '"') {
            const std::string_view found = text_.substr(start, position_++ - start);
            if (bits >= 0x80 && !is_utf8(found))
                fail_syntax("invalid unicode code point", position_);
            return found;
        }
        if (c == '\\' || c < 0x20) return string_with_escapes(start);
        bits |= c;
    }
    fail_syntax("EOF while parsing a string", position_);
}

// Continues a string from its first escape or control character.
std::string_view TextInput::string_with_escapes(std::size_t start) {
    unescaped_.assign(text_, start, position_ - start);
    while (position_ < text_.size()) {
        const auto c = static_cast<unsigned char>(text_[position_++]);
        if (c == '"') {
            if (!is_utf8(unescaped_)) fail_syntax("invalid unicode code point", position_);
            return unescaped_;
        }
        if (c < 0x20) {
            fail_syntax("control character (\\u0000-\\u001F) found while parsing a string",
                        position_);
        }
        if (c == '\\') {
            escape();
        } else {
            unescaped_ += static_cast<char>(c);
        }
    }
    fail_syntax("EOF while parsing a string", position_);
}

void TextInput::escape() {
    if (position_ == text_.size()) fail_syntax("EOF while parsing a string", position_);
    const char c = text_[position_++];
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
            fail_syntax("invalid escape", position_);
    }
    unsigned code = hex_digits();
    if (skipping_) return;
    if (code >= 0xdc00 && code < 0xe000) fail_syntax("invalid escape", position_);
    if (code >= 0xd800 && code < 0xdc00) {  // high surrogate
        if (text_.substr(position_, 2) != "\\u") fail_syntax("invalid escape", position_);
        position_ += 2;
        const unsigned second = hex_digits();
        if (second < 0xdc00 || second >= 0xe000) fail_syntax("invalid escape", position_);
        code = 0x10000 + ((code - 0xd800) << 10) + (second - 0xdc00);
    }
    append_utf8(unescaped_, code);
}

unsigned TextInput::hex_digits() {
    unsigned code = 0;
    for (int i = 0; i < 4; ++i) {
        if (position_ == text_.size()) fail_syntax("EOF while parsing a string", position_);
        const char c = text_[position_++];
        unsigned digit = 0;
        if (std::from_chars(&c, &c + 1, digit, 16).ec != std::errc{})
            fail_syntax("invalid escape", position_);
        code = code * 16 + digit;
    }
    return code;
}

Token TextInput::number() {
    using Kind = Token::Kind;
    const std::size_t start = position_;
    const bool is_negative = text_[position_] == '-';
    if (is_negative) ++position_;
    const std::size_t first_digit = position_;
    digits();
    if (text_[first_digit] == '0' && position_ > first_digit + 1)
        fail_syntax("invalid number", first_digit + 2);

    const char after = position_ < text_.size() ? text_[position_] : ' ';
    if (after == '.' || after == 'e' || after == 'E') return float_from(start);

    const char* const last = text_.data() + position_;
    std::uint64_t integer = 0;
    if (std::from_chars(text_.data() + first_digit, last, integer).ec != std::errc{}) {
        return float_from(start);
    }
    if (!is_negative || integer == 0) return {.kind = Kind::Integer, .integer = integer};
    if (integer > std::uint64_t{1} << 63) return float_from(start);
    return {.kind = Kind::Negative, .negative = static_cast<std::int64_t>(0 - integer)};
}

void TextInput::digits() {
    if (position_ == text_.size()) fail_syntax("EOF while parsing a value", position_);
    if (!is_digit(text_[position_])) fail_syntax("invalid number", position_ + 1);
    while (position_ < text_.size() && is_digit(text_[position_])) ++position_;
}

// A number with a fraction or an exponent, or an integer beyond 64 bits, whose integer part was
// read.
Token TextInput::float_from(std::size_t start) {
    if (position_ < text_.size() && text_[position_] == '.') {
        ++position_;
        digits();
    }
    if (position_ < text_.size() && (text_[position_] == 'e' || text_[position_] == 'E')) {
        ++position_;
        if (position_ < text_.size() && (text_[position_] == '+' || text_[position_] == '-'))
            ++position_;
        digits();
    }
    if (skipping_) return {.kind = Token::Kind::Float};
    double real = 0;
    const char* const last = text_.data() + position_;
    if (std::from_chars(text_.data() + start, last, real).ec != std::errc{}) {
        // Underflow to 0 is accepted; overflow is not.
        real = std::strtod(std::string(text_.substr(start, position_ - start)).c_str(), nullptr);
        if (real > 1 || real < -1) fail_syntax("number out of range", position_);
    }
    return {.kind = Token::Kind::Float, .real = real};
}

void TextInput::word(std::string_view word) {
    const std::string_view found = text_.substr(position_, word.size());
    if (found == word) {
        position_ += word.size();
        return;
    }
    if (word.starts_with(found)) fail_syntax("EOF while parsing a value", text_.size());
    fail_expected_value();
}

void TextInput::fail_expected_value() {
    fail_syntax("expected value", position_ + 1);
}

void TextInput::fail_syntax(std::string reason, std::size_t read) const {
    fail(ReadError::Kind::Syntax, std::move(reason), read);
}

void TextInput::fail_mismatch(std::string reason) const {
    fail(ReadError::Kind::Data, std::move(reason), position_);
}

void TextInput::fail(ReadError::Kind kind, std::string reason, std::size_t read) const {
    const std::string_view before = text_.substr(0, read);
    const auto lines = static_cast<std::size_t>(std::ranges::count(before, '\n'));
    const std::size_t line_start = before.rfind('\n') + 1;  // 0 on the first line
    throw ReadError(kind, reports_path ? path_text(current_path) : "", std::move(reason), lines + 1,
                    read - line_start);
}

}  // namespace qv::record
