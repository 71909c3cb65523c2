#pragma once

#include "hub/actions.h"

namespace qv::hub {

// The two actions that create something under a slug. They convert an invalid slug to a valid one,
// with "-2", "-3", ... appended when the result belongs to another server.
ActionResult run(const sync::hub_action::InstallClient& action, const ActionContext& context);
ActionResult run(const sync::hub_action::InstallGameServer& action, const ActionContext& context);

// Writes the install state of the bot with that slug, if there is one: it controls the game server
// through that file. A failure is only logged.
void record_game_server(const std::string& slug, std::uint16_t port, bool is_service,
                        const ClientManager& clients, const GameServerManager& games);

// Names the slug and the directory for a game server to each bot that has no install state yet.
// The bot would otherwise derive both from its display name, which another bot may share.
void add_missing_install_states(const ClientManager& clients, const GameServerManager& games);

}  // namespace qv::hub
