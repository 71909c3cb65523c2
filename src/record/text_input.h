#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "record/buffered.h"

namespace qv::record {

// Reads JSON text for the Reader, in one pass and strictly.
//
// Positions in messages count the bytes that were read: a error in the text is told at the faulty
// byte, a value that does not fit at its last byte, a list or an object that does not fit just
// before its bracket.
class TextInput {
public:
    static constexpr bool is_text = true;

    explicit TextInput(std::string_view text) : text_(text) {}

    const Step* trail = nullptr;
    bool tells_path = false;
    static constexpr bool hides_secrets = false;

    // The kind of the value that comes next; every number is an Integer here.
    Found::Kind peek();
    // Reads the value that comes next, but does not enter a list or an object.
    Found next();
    bool take_null();
    Held hold();

    // Goes into the list or object that comes next. Then each next_…() goes on to the next part, or
    // leaves it and returns false.
    void enter();
    bool next_element();
    bool next_key(std::string_view& key);       // valid until the next read
    void to_value();                            // after next_key()
    void skip_member();                         // the same, and past the value, however deep it is
    void end_list();                            // leaves a list that must end here
    void next_only_key(std::string_view& key);  // the first key of an object that must have one
    void end_object();                          // leaves an object that must end here
    void end_text();                            // only white space may follow

    // Refuses the text: it is well-formed, but not what was asked for.
    [[noreturn]] void unfit(std::string reason) const;
    // Refuses it at the next value, which is of a kind that cannot stand here.
    [[noreturn]] void no_value();

private:
    static constexpr int end = -1;
    static constexpr int deepest = 127;

    int next_byte();  // after white space, not yet read
    std::string_view string();
    std::string_view string_with_escapes(std::size_t start);
    void escape();
    unsigned hex_digits();
    Found number();
    void digits();
    Found float_from(std::size_t start);
    void word(std::string_view word);
    void open();
    bool close();

    [[noreturn]] void syntax(std::string reason, std::size_t read) const;
    [[noreturn]] void fail(ReadError::Kind kind, std::string reason, std::size_t read) const;

    std::string_view text_;
    std::size_t read_ = 0;
    int depth_ = 0;
    bool first_ = false;     // nothing was read yet inside the innermost brackets
    bool skips_ = false;     // only the grammar counts: what a number or an escape means does not
    std::string unescaped_;  // the latest string that had escapes
};

}  // namespace qv::record
