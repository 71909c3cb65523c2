#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "model/fleet.h"
#include "sync/master/master.h"
#include "web/call.h"

// Removing servers and hubs: which record may uninstall, and what the operator is told.
namespace qv::web {

// Every attempt to install a bot on a hub creates a record with a certificate of its own. Of those
// with this hub and slug, returns the one that the installed bot uses; nullopt when there is none
// or it is not known. Throws StorageError.
std::optional<GameServer> record_in_use(const sync::Master& master, Storage::Id hub_id,
                                        std::string_view slug);

// Says what may be left on a host; nullopt when nothing is.
using RemovalWarning = std::optional<std::string>;

// Has the bot and its game server uninstalled, unless they belong to another record. Waits up to
// 60 s for a hub. Throws StorageError before anything is sent.
RemovalWarning uninstall_server(const Call& call, const GameServer& server);

// For a server whose record is deleted although record_in_use() found none.
std::string unknown_use_warning(const GameServer& server);

// `result` is the hub's answer to SelfUninstall, or nullopt when it gave none.
RemovalWarning hub_removal_warning(const Hub& hub, const std::optional<sync::HubResponse>& result);

// 200 with {"warning": …}, or 204.
Response removal_response(const RemovalWarning& warning);

}  // namespace qv::web
