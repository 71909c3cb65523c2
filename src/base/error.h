#pragma once

#include <fmt/format.h>

#include <stdexcept>
#include <string>

namespace qv {

// A failure with a message for people. Rooms that callers must tell apart derive from it.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;

    template <class... Args>
    explicit Error(fmt::format_string<Args...> text, Args&&... args) requires(sizeof...(Args) > 0)
        : std::runtime_error(fmt::format(text, std::forward<Args>(args)...)) {}
};

// The message of errno (or of the given error number), as the system words it.
std::string system_error_text(int error_number);

}  // namespace qv
