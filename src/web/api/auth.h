#pragma once

#include "web/call.h"

namespace qv::web {

// {"username", "password"} for {"token", "user"}. A wrong name and a wrong password get the same
// answer after the same work.
Response login(const Call& call);
// {"id", "username", "role"} of the caller.
Response signed_in_user(const Call& call);

}  // namespace qv::web
