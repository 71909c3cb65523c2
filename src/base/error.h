#pragma once

#include <fmt/format.h>

#include <stdexcept>
#include <string>
#include <utility>

namespace qv {

// An error with a human-readable message. Derive from it where callers must distinguish errors.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;

    template <class... Args>
    explicit Error(fmt::format_string<Args...> text, Args&&... args)
        requires(sizeof...(Args) > 0)
        : std::runtime_error(fmt::format(text, std::forward<Args>(args)...)) {}
};

// The system's description of an errno value with its number: "Permission denied (os error 13)".
std::string system_error_text(int error_number);

}  // namespace qv
