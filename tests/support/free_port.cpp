#include "support/free_port.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <mutex>
#include <vector>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/random.h"

namespace qv::test {
namespace {

// Takes a socket name that all test programs derive from the port, until this process ends.
bool reserve(std::uint16_t port) {
    static std::mutex mutex;
    static std::vector<Descriptor> reservations;
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // After a null character, the name belongs to no file.
    fmt::format_to(address.sun_path + 1, "quorvane-test-port-{}", port);
    if (::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        return false;
    const std::lock_guard lock(mutex);
    reservations.push_back(std::move(socket));
    return true;
}

}  // namespace

std::uint16_t free_port() {
    for (int attempt = 0; attempt < 100; ++attempt) {
        const auto port = static_cast<std::uint16_t>(10'000 + random_below(17'000));
        if (!reserve(port)) continue;
        const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        if (::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
            return port;
        }
    }
    throw Error("no free port");
}

}  // namespace qv::test
