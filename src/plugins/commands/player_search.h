#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"

namespace qv {

// The players on the server that a command may mean: "3" is a slot, "@12" a database id, everything
// else part of a name, whatever its case and colours. A name that fits exactly beats longer ones.
std::vector<Client> find_connected(const BotContext& bot, std::string_view wanted);

// The same among all stored players, also by earlier names and by GUID.
std::vector<Client> find_stored(const BotContext& bot, std::string_view wanted);

// The player, when exactly one was found. Throws RequestError with what to tell the caller
// otherwise.
Client only_match(std::vector<Client> found, std::string_view wanted);

// "[3] Bob" for a player on the server, "@12 Bob" for another.
std::string name_with_number(const Client& player);

// Players in one text, separated by commas.
std::string names_with_numbers(const std::vector<Client>& players);

}  // namespace qv
