#include "base/random.h"

#include <sys/random.h>

#include <cerrno>
#include <limits>

#include "base/error.h"

namespace qv {
namespace {

void fill(void* target, std::size_t count) {
    auto* next = static_cast<char*>(target);
    while (count > 0) {
        const ssize_t filled = getrandom(next, count, 0);
        if (filled < 0) {
            if (errno == EINTR) continue;
            throw Error("Cannot read random bytes: {}", system_error_text(errno));
        }
        next += filled;
        count -= static_cast<std::size_t>(filled);
    }
}

}  // namespace

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    fill(bytes.data(), count);
    return bytes;
}

std::uint64_t random_below(std::uint64_t limit) {
    // Rejection sampling avoids modulo bias.
    constexpr auto most = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t end = most - most % limit;
    std::uint64_t number;
    do {
        fill(&number, sizeof number);
    } while (number >= end);
    return number % limit;
}

std::string random_text(std::size_t length) {
    constexpr std::string_view characters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    std::string text(length, '\0');
    for (char& character : text) character = characters[random_below(characters.size())];
    return text;
}

std::string uuid4() {
    unsigned char bytes[16];
    fill(bytes, sizeof bytes);
    bytes[6] = (bytes[6] & 0x0f) | 0x40;  // version 4
    bytes[8] = (bytes[8] & 0x3f) | 0x80;  // the variant that RFC 4122 describes
    std::string text;
    for (std::size_t i = 0; i < sizeof bytes; ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        fmt::format_to(std::back_inserter(text), "{:02x}", bytes[i]);
    }
    return text;
}

}  // namespace qv
