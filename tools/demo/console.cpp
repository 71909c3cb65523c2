#include "console.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>

namespace qv::demo {
namespace {

constexpr std::string_view erase_line = "\r\033[K";

}  // namespace

Console::~Console() {
    fmt::print("{}{}", footer_.empty() ? "" : erase_line, unfinished_line_);
}

void Console::print(std::string_view text) {
    const std::lock_guard lock(mutex_);
    unfinished_line_ += text;
    const std::size_t length = unfinished_line_.rfind('\n') + 1;  // 0 without a line end
    fmt::print("{}{}{}", footer_.empty() ? "" : erase_line, unfinished_line_.substr(0, length),
               footer_);
    unfinished_line_.erase(0, length);
    std::fflush(stdout);
}

void Console::show_sign_in(std::uint16_t port, std::string_view password, bool pinned) {
    const std::string url = fmt::format("http://127.0.0.1:{}/", port);
    if (pinned && ::isatty(STDOUT_FILENO) == 1) {
        const std::lock_guard lock(mutex_);
        // Inverse video, without line wrapping: only one line is erased.
        footer_ = fmt::format("\033[?7l\033[7m {}  User: admin  Password: {} \033[0m\033[?7h", url,
                              password);
    }
    print(
        fmt::format("\n     Web interface: {}\n"
                    "     User: admin   Password: {}\n"
                    "     Ctrl+C ends the demo.\n\n",
                    url, password));
}

}  // namespace qv::demo
