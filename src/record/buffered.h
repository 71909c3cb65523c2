#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "record/read_error.h"
#include "record/value.h"

namespace qv::record {

// One token of an input. For a list or an object it carries only the kind.
struct Token {
    enum class Kind : std::uint8_t { Null, Boolean, Integer, Negative, Float, Text, List, Object };

    Kind kind = Kind::Null;
    bool boolean = false;
    std::uint64_t integer = 0;  // not below 0
    std::int64_t negative = 0;  // below 0
    double real = 0;
    std::string_view text = {};  // valid until the next read

    std::string description() const;  // for error messages: "integer `5`", "map"
};

// One segment of the path to the value being read; segments form a linked list on the stack.
struct PathSegment {
    const PathSegment* before;
    std::string_view key;   // of a member
    std::size_t index = 0;  // of a list element, when there is no key
    bool is_element = false;
    bool is_secret = false;
};
std::string path_text(const PathSegment* last);  // "players[2].guid"

// A value buffered until its target type is known. Unlike Json it keeps duplicate keys and member
// order, so a record reads from it exactly as from text.
struct BufferedValue {
    using List = std::vector<BufferedValue>;
    using Members = std::vector<std::pair<std::string, BufferedValue>>;

    std::variant<std::nullptr_t, bool, std::uint64_t, std::int64_t, double, std::string, List,
                 Members>
        value = nullptr;
    std::size_t line = 0;  // position in the source file, if any
    std::size_t column = 0;
};

BufferedValue buffer_value(const Json& value);
Json to_json_value(const BufferedValue& value);

// Reader input from a buffered value.
class BufferedInput {
public:
    static constexpr bool is_text = false;

    explicit BufferedInput(const BufferedValue& value) : at_(&value) {}

    const PathSegment* current_path = nullptr;
    bool reports_path = false;
    bool hides_secrets = false;

    Token::Kind peek() const { return next().kind; }
    Token next() const;
    bool take_null() const { return peek() == Token::Kind::Null; }
    const BufferedValue& buffer_value() const { return *at_; }

    void enter() { open_.push_back({at_, 0}); }
    bool next_element();
    bool next_key(std::string_view& key);
    void to_value() {}
    void skip_member() {}
    void end_list();
    void next_only_key(std::string_view& key) { next_key(key); }
    void end_object() { leave(); }
    const BufferedValue::Members& members() const {
        return std::get<BufferedValue::Members>(at_->value);
    }

    [[noreturn]] void fail_mismatch(std::string reason) const;

private:
    struct Open {
        const BufferedValue* container;
        std::size_t next;
    };

    bool leave();

    const BufferedValue* at_;
    std::vector<Open> open_;
};

}  // namespace qv::record
