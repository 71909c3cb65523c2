#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/bot_context.h"

namespace qv {

// Events identify a slot by number; the player table and the game use its text.
std::string slot_text(std::int64_t slot);

// The player in that slot; nothing when the event names no slot or nobody is there.
std::optional<Client> player_in(const BotContext& bot, std::optional<std::int64_t> slot);

// The player whom an "EVT_CLIENT_AUTH" identifies. Nothing when the event only reports the account
// of a player who was already identified.
std::optional<Client> identified_player(const Event& event, const BotContext& bot);

// The recorded name, colour codes included; "Player#3" when nobody is in slot 3.
std::string player_name(const BotContext& bot, std::int64_t slot);

// For "EVT_CLIENT_DISCONNECT", when the player is already out of the table: their name, or
// "Player#3" when slot 3 was empty.
std::string disconnected_name(const BotContext& bot, std::int64_t slot);

// The database id of the slot's player; 0 when the slot is empty or they are not stored.
std::int64_t database_id(const BotContext& bot, std::int64_t slot);

// Sends the player a message, then kicks them.
Delivery tell_and_kick(const BotContext& bot, std::int64_t slot, std::string_view text,
                       std::string_view reason);

// Whether the player is exempt from a rule. Uses the real level, not the masked one.
inline bool is_immune(const Client& player, std::uint32_t immune_level) {
    return player.level() >= immune_level;
}

}  // namespace qv
