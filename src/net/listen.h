#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace qv::net {

// A listening TCP socket on "192.0.2.7:80" or "[::1]:80"; names are not looked up. A port whose
// old connections still linger can be bound again at once. Throws Error.
Descriptor bind_reuse(std::string_view address);

// The address in that form. An IPv6 host may stand with its brackets or without.
std::string address_text(std::string_view host, std::uint16_t port);

}  // namespace qv::net
