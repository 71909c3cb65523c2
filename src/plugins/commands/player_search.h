#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"

namespace qv {

// The connected players that match an argument: "3" is a slot, "@12" a database id, anything else
// part of a name, ignoring case and colours. Exact name matches take precedence.
std::vector<Client> find_connected(const BotContext& bot, std::string_view query);

// The same for all stored players; also matches aliases, and a GUID as a whole: matching a part
// would let the caller spell it out, and a GUID is enough to pose as its owner.
std::vector<Client> find_stored(const BotContext& bot, std::string_view query);

// The only match. Throws RequestError with the reply for the caller when there are none or several.
Client only_match(std::vector<Client> found, std::string_view query);

// "[3] Bob" for a player on the server, "@12 Bob" for another.
std::string name_with_number(const Client& player);

// A comma-separated list of name_with_number().
std::string names_with_numbers(const std::vector<Client>& players);

}  // namespace qv
