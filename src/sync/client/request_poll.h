#pragma once

#include "sync/client/master_link.h"
#include "sync/handlers/context.h"

namespace qv::sync {

// Fetches the requests that the master has queued, and carries them out and answers them one after
// another. Failures are logged; an answer that is lost is not sent again. A failed fetch counts as
// a lost master: a bot without a configuration has no websocket whose end would show it.
void poll_requests(MasterLink& link, const Connection& connection, HandlerContext& context);

}  // namespace qv::sync
