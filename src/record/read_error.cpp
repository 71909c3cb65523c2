#include "record/read_error.h"

#include <utility>

namespace qv::record {
namespace {

std::string whole_message(const std::string& path, const std::string& reason, std::size_t line,
                          std::size_t column) {
    std::string message = path.empty() ? reason : path + ": " + reason;
    if (line > 0) message += fmt::format(" at line {} column {}", line, column);
    return message;
}

}  // namespace

ReadError::ReadError(Kind kind, const std::string& path, std::string reason, std::size_t line,
                     std::size_t column)
    : Error(whole_message(path, reason, line, column)),
      kind_(kind),
      reason_(std::move(reason)),
      line_(line),
      column_(column) {}

std::string choice_text(std::span<const std::string_view> words) {
    const bool is_pair = words.size() == 2;
    std::string text = words.size() > 2 ? "one of " : "";
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (i > 0) text += is_pair ? " or " : ", ";
        text += fmt::format("`{}`", words[i]);
    }
    return text;
}

}  // namespace qv::record
