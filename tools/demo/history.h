#pragma once

#include <filesystem>
#include <vector>

#include "storage/storage.h"
#include "support/game_server.h"

// Invented data, so that the pages of the web interface are not empty when a demo starts.
namespace qv::demo {

// Players with aliases, rights, penalties, chat and votes, and some bug reports. A master's store
// has `servers`, and gets no aliases, penalties or votes, because bots do not report them.
void add_history(Storage& storage, const std::vector<Storage::Id>& servers = {});

// Two groups of the players of add_history(), assigned to the servers.
void add_player_groups(Storage& storage, const std::vector<Storage::Id>& servers);

// Load samples for the 12 hours before now.
void add_load_history(Storage& storage, Storage::Id hub_id);

// Writes a server.cfg and a map cycle beside the game's log, and returns the path of the former.
std::filesystem::path write_game_files(const test::GameServer& game);

}  // namespace qv::demo
