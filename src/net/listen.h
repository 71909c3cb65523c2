#pragma once

#include <string_view>
#include <utility>

namespace qv::net {

// Owns a descriptor of the system.
class Socket {
public:
    explicit Socket(int descriptor) : descriptor_(descriptor) {}
    ~Socket();
    Socket(Socket&& other) noexcept : descriptor_(other.release()) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }

    int get() const { return descriptor_; }
    int release() { return std::exchange(descriptor_, -1); }

private:
    int descriptor_;
};

// A listening TCP socket on "192.0.2.7:80" or "[::1]:80"; names are not looked up. A port whose
// old connections still linger can be bound again at once. Throws Error.
Socket bind_reuse(std::string_view address);

}  // namespace qv::net
