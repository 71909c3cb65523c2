#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/bot_context.h"

namespace qv {

// Whether a player with exactly that name, ignoring case and colours, left in the last 5 minutes
// and has not returned.
bool has_just_left(const BotContext& bot, std::string_view name);

// The connected players that match an argument: "3" is a slot, "@12" a database id, anything else
// part of a name, ignoring case and colours. Exact name matches take precedence, and are the only
// ones while has_just_left() is true for the argument.
std::vector<Client> find_connected(const BotContext& bot, std::string_view query);

// The same for all stored players; also matches aliases, and a GUID as a whole: matching a part
// would let the caller spell it out, and a GUID is enough to pose as its owner.
std::vector<Client> find_stored(const BotContext& bot, std::string_view query);

// The connected players that match, else, unless it is a slot, the stored ones. A stored player
// with exactly that name also counts when the connected ones match only in part: "eve" may mean
// Eve, not Evelyn.
std::vector<Client> find_known(const BotContext& bot, std::string_view query);

// The only match. Throws RequestError with the reply for the caller when there are none or several.
Client only_match(std::vector<Client> found, std::string_view query);

// "[3] Bob" for a player on the server, "@12 Bob" for another.
std::string name_with_number(const Client& player);

// A comma-separated list of name_with_number().
std::string names_with_numbers(const std::vector<Client>& players);

}  // namespace qv
