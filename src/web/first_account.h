#pragma once

#include "web/app_state.h"

namespace qv::web {

// Creates the account "admin" if there is no web account yet. Its password is `admin_password` of
// [web], or else a random one written to the owner-only file "initial-admin-password" next to the
// database. Throws on any failure.
void ensure_first_account(const AppState& app);

}  // namespace qv::web
