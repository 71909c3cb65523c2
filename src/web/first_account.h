#pragma once

#include "web/app_state.h"

namespace qv::web {

// Makes the account "admin" when the store has no web account yet: with `admin_password` of [web],
// else with a random password that is written to the file "initial-admin-password" beside the
// database, for its owner alone. Throws when the accounts cannot be listed, hashed or saved.
void ensure_first_account(const AppState& app);

}  // namespace qv::web
