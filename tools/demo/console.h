#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

namespace qv::demo {

// The demo's standard output. Thread-safe.
class Console {
public:
    ~Console();

    void print(std::string_view text);
    // Prints the address and the sign-in. If `pinned` and the output is a terminal, they also stay
    // on its last line while other output scrolls past.
    void show_sign_in(std::uint16_t port, std::string_view password, bool pinned);

private:
    std::mutex mutex_;
    std::string unfinished_line_;
    std::string footer_;
};

}  // namespace qv::demo
