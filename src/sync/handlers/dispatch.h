#pragma once

#include "sync/handlers/context.h"
#include "sync/protocol/request.h"
#include "sync/protocol/response.h"

namespace qv::sync {

// Carries out one request of the master. Every failure is returned as response::Error.
ClientResponse dispatch(const ClientRequest& request, HandlerContext& context);

}  // namespace qv::sync
