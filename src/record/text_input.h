#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "record/buffered.h"

namespace qv::record {

// Reader input from JSON text: a strict single-pass parser.
//
// Error positions are in bytes. A syntax error points at the offending byte, a mismatched scalar at
// its last byte, and a mismatched list or object just before its bracket.
class TextInput {
public:
    static constexpr bool is_text = true;

    explicit TextInput(std::string_view text) : text_(text) {}

    const PathSegment* current_path = nullptr;
    bool reports_path = false;
    static constexpr bool hides_secrets = false;

    // The kind of the value that comes next; every number is an Integer here.
    Token::Kind peek();
    // Reads the value that comes next, but does not enter a list or an object.
    Token next();
    bool take_null();
    BufferedValue buffer_value();
    void skip_value();

    // Enters the next list or object. Each next_…() then advances to the next item, or leaves the
    // container and returns false.
    void enter();
    bool next_element();
    bool next_key(std::string_view& key);       // valid until the next read
    void to_value();                            // after next_key()
    void skip_member();                         // after next_key(); skips the value
    void end_list();                            // leaves a list that must end here
    void next_only_key(std::string_view& key);  // the first key of an object that must have one
    void end_object();                          // leaves an object that must end here
    void end_text();                            // only white space may follow

    // Throws for input that is well-formed but has the wrong shape.
    [[noreturn]] void fail_mismatch(std::string reason) const;
    // Throws the syntax error "expected value" at the current position.
    [[noreturn]] void fail_expected_value();

private:
    static constexpr int end = -1;
    static constexpr int max_depth = 127;

    int next_byte();  // after white space, not yet read
    std::string_view string();
    std::string_view string_with_escapes(std::size_t start);
    void escape();
    unsigned hex_digits();
    Token number();
    void digits();
    Token float_from(std::size_t start);
    void word(std::string_view word);
    void open();
    bool close();

    [[noreturn]] void fail_syntax(std::string reason, std::size_t read) const;
    [[noreturn]] void fail(ReadError::Kind kind, std::string reason, std::size_t read) const;

    std::string_view text_;
    std::size_t position_ = 0;
    int depth_ = 0;
    bool first_ = false;     // nothing was read yet inside the innermost brackets
    bool skipping_ = false;  // check only the syntax of numbers and escapes
    std::string unescaped_;  // the latest string that had escapes
};

}  // namespace qv::record
