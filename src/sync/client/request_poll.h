#pragma once

#include <cstdint>

#include "sync/client/master_link.h"
#include "sync/handlers/context.h"

namespace qv::sync {

// Fetches the requests that the master has queued, and carries them out and answers them one after
// another. Failures are logged; an answer that is lost is not sent again.
void poll_requests(const MasterLink& link, std::int64_t server_id, HandlerContext& context);

}  // namespace qv::sync
