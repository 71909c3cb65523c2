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

// What stands at one place of an input. Of a list or an object it tells only that there is one.
struct Found {
    enum class Kind : std::uint8_t { Null, Boolean, Integer, Negative, Float, Text, List, Object };

    Kind kind = Kind::Null;
    bool boolean = false;
    std::uint64_t integer = 0;  // not below 0
    std::int64_t negative = 0;  // below 0
    double real = 0;
    std::string_view text = {};  // valid until the input goes on

    std::string described() const;  // as messages name it: "integer `5`", "map"
};

// The way from the whole value to the part that is being read, as a chain on the reader's stack.
struct Step {
    const Step* before;
    std::string_view key;   // of a member
    std::size_t index = 0;  // of a list element, when there is no key
    bool is_element = false;
    bool is_secret = false;
};
std::string path_text(const Step* last);  // "players[2].guid"

// A value kept whole until it is known what it should be. Unlike a generic value it keeps repeated
// keys and the order of members, so that a record reads from it as it reads from text.
struct Held {
    using List = std::vector<Held>;
    using Members = std::vector<std::pair<std::string, Held>>;

    std::variant<std::nullptr_t, bool, std::uint64_t, std::int64_t, double, std::string, List,
                 Members>
        value = nullptr;
    std::size_t line = 0;  // where it stands in a file, if anywhere
    std::size_t column = 0;
};

Held hold(const Json& value);
Json generic(const Held& value);

// Reads a held value for the Reader.
class HeldInput {
public:
    static constexpr bool is_text = false;

    explicit HeldInput(const Held& value) : at_(&value) {}

    const Step* trail = nullptr;
    bool tells_path = false;
    bool hides_secrets = false;

    Found::Kind peek() const { return next().kind; }
    Found next() const;
    bool take_null() const { return peek() == Found::Kind::Null; }
    const Held& hold() const { return *at_; }

    void enter() { open_.push_back({at_, 0}); }
    bool next_element();
    bool next_key(std::string_view& key);
    void to_value() {}
    void skip_member() {}
    void end_list();
    void next_only_key(std::string_view& key) { next_key(key); }
    void end_object() { leave(); }
    const Held::Members& members() const { return std::get<Held::Members>(at_->value); }

    [[noreturn]] void unfit(std::string reason) const;

private:
    struct Open {
        const Held* whole;
        std::size_t next;
    };

    bool leave();

    const Held* at_;
    std::vector<Open> open_;
};

}  // namespace qv::record
