#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/bot_context.h"
#include "model/client.h"
#include "parsers/urbanterror/replies.h"
#include "storage/storage.h"

namespace qv {

// What differs between the callers of identify().
struct IdentifyOptions {
    // Log messages for store errors.
    std::string_view lookup_failed;
    std::string_view insert_failed;
    std::string_view save_failed;
    // False for a connection that was stored already: its alias is not counted again.
    bool saves_sighting = true;
};

// Returns the player's stored record, inserted if new, merged with what the game reports and
// marked if banned. Saves the reported values and counts the name as an alias. Never throws:
// without a GUID, or after a store error, the result has id 0 and the poller tries again.
Client identify(Storage& storage, const PlayerInfo& info, const IdentifyOptions& options);

// Stores what the game reports about a player with a database id, and counts their name as an
// alias. Never throws.
void save_sighting(Storage& storage, const Client& player, std::string_view save_failed);

// Whether the store already has this info, from the player's current connection.
bool is_already_stored(const Client& player, const PlayerInfo& info);

// Asks the game server for the slot's userinfo. Only `cid` is set when the server stays silent or
// the slot is empty. An ambiguous name is taken from "status". Throws Error when the exchange
// fails.
PlayerInfo query_player_info(const BotContext& bot, const std::string& cid);

// A client can claim any account in its userinfo. If the info describes the slot's occupant and the
// game has validated their account, that account replaces the claim.
PlayerInfo with_validated_account(PlayerInfo info, const std::optional<Client>& occupant);

// Whether the info describes someone else: a slot can change hands while the bot lags.
bool is_other_player(const Client& player, const PlayerInfo& info);

// Puts an identified player into the table. One who is in that slot already keeps their connection
// state, such as plugin variables and the level mask.
void add_player(const BotContext& bot, const std::string& cid, Client player);

// Removes the player from the table and stores the time of their last visit. Does nothing if their
// slot has another player there by now.
void remove_player(const BotContext& bot, const Client& player);
void save_last_visit(Storage& storage, const Client& player);

// Takes over what players can change while they are connected: gear, armband and, until the game
// has validated it, the account.
void merge_changes(Client& live, const PlayerInfo& info);

// Replaces a connected player's record with a newer one, keeping their connection state.
void refresh_record(Client& live, Client record);

}  // namespace qv
