#include "support/free_port.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/random.h"

namespace qv::test {

std::uint16_t free_port() {
    for (int attempt = 0; attempt < 100; ++attempt) {
        const auto port = static_cast<std::uint16_t>(10'000 + random_below(17'000));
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
