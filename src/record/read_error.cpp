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

ReadError::ReadError(Fault fault, const std::string& path, std::string reason, std::size_t line,
                     std::size_t column)
    : Error(whole_message(path, reason, line, column)),
      fault_(fault),
      reason_(std::move(reason)),
      line_(line),
      column_(column) {}

}  // namespace qv::record
