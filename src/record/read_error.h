#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"

namespace qv::record {

// Input that cannot be deserialized into the requested type. what() is the full message:
// "players[2].guid: missing field `guid` at line 1 column 60".
class ReadError : public Error {
public:
    enum class Kind {
        Syntax,  // malformed; an HTTP request gets status 400
        Data,    // well-formed, but of the wrong shape; status 422
    };

    // Line 0 means that there is no position, as for a value that was not parsed from text.
    ReadError(Kind kind, const std::string& path, std::string reason, std::size_t line = 0,
              std::size_t column = 0);

    Kind kind() const { return kind_; }
    const std::string& reason() const { return reason_; }  // without path and position
    std::size_t line() const { return line_; }             // from 1
    std::size_t column() const { return column_; }         // in bytes

private:
    Kind kind_;
    std::string reason_;
    std::size_t line_;
    std::size_t column_;
};

// Lists accepted words for an error message: "`a`", "`a` or `b`", "one of `a`, `b`, `c`".
std::string choice_text(std::span<const std::string_view> words);

}  // namespace qv::record
