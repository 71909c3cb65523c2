#pragma once

#include "hub/actions.h"

// The two actions that create something under a slug. They convert an invalid slug to a valid one,
// with "-2", "-3", ... appended when the result belongs to another server.
namespace qv::hub {

ActionResult run(const sync::hub_action::InstallClient& action, const ActionContext& context);
ActionResult run(const sync::hub_action::InstallGameServer& action, const ActionContext& context);

}  // namespace qv::hub
