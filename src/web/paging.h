#pragma once

#include <cstdint>
#include <limits>

#include "web/call.h"

// The query parameters "limit" and "offset". A handler reads its other parameters with
// Call::query(); each reader ignores the keys of the other.
namespace qv::web {

struct PageSize {
    std::uint32_t by_default;
    std::uint32_t at_most = std::numeric_limits<std::uint32_t>::max();
};

struct Paging {
    std::uint32_t limit;
    std::uint32_t offset;
};

// The limit is capped, and 0 stays 0. A value that is not an unsigned 32-bit number answers 400.
Paging read_paging(const Call& call, PageSize size);

// The same for a route without an offset.
std::uint32_t read_limit(const Call& call, PageSize size);

}  // namespace qv::web
