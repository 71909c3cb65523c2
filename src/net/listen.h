#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace qv::net {

// Whether to listen on an address that this host does not have, such as that of a VPN which starts
// later.
enum class AbsentAddress : bool { refuse, await };

// A listening TCP socket with SO_REUSEADDR on "192.0.2.7:80" or "[::1]:80". Host names are not
// resolved. Throws Error.
Descriptor bind_reuse(std::string_view address, AbsentAddress absent = AbsentAddress::refuse);

// Whether listeners on the two addresses would exclude each other. False if one is invalid.
bool addresses_overlap(std::string_view a, std::string_view b);

// Formats an address for bind_reuse(). An IPv6 host may be given with or without brackets.
std::string address_text(std::string_view host, std::uint16_t port);

}  // namespace qv::net
