#pragma once

#include <string_view>

#include "base/descriptor.h"

namespace qv::net {

// A listening TCP socket on "192.0.2.7:80" or "[::1]:80"; names are not looked up. A port whose
// old connections still linger can be bound again at once. Throws Error.
Descriptor bind_reuse(std::string_view address);

}  // namespace qv::net
