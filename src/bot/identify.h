#pragma once

#include <string_view>

#include "core/bot_context.h"
#include "model/client.h"
#include "parsers/urbanterror/replies.h"
#include "storage/storage.h"

namespace qv {

// What the log says when the store fails an identification, in the words of the task that asked.
struct IdentifyWords {
    std::string_view lookup_failed;
    std::string_view insert_failed;
    std::string_view save_failed;
};

// The player as the store and the game server's answer describe him together: his stored record, or
// a new one stored just now, with the answer laid over it. What was learned is saved and his name
// counted among his aliases. Never throws: a player without a GUID, or one whom the store could not
// look up, comes back unstored (id 0) and is tried again by the poller.
Client identify(Storage& storage, const PlayerInfo& answer, const IdentifyWords& words);

// True when the answer is about somebody else than the player: slots change hands while the bot is
// still busy with what happened before.
bool is_someone_else(const Client& player, const PlayerInfo& answer);

// Puts an identified player into the table. Whom it holds in that slot already has never left: what
// plugins remember of him and the mask of his level last.
void player_entered(const BotContext& bot, const std::string& cid, Client player);

// Takes the player out of the table and stores when he was last seen.
void player_left(const BotContext& bot, std::string_view cid);

// Gives a connected player another record of himself. What lasts as long as his connection stays.
void renew_record(Client& live, Client record);

}  // namespace qv
