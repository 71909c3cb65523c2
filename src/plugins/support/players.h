#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/bot_context.h"

namespace qv {

// Events name players by the number of their slot; the player table and the game by its text.
std::string slot_text(std::int64_t slot);

// The player in that slot; nothing when the event names no slot or nobody is there.
std::optional<Client> player_in(const BotContext& bot, std::optional<std::int64_t> slot);

// The player whom an "EVT_CLIENT_AUTH" introduces. Nothing when it only names the account of one
// who was introduced a moment ago.
std::optional<Client> introduced_by(const Event& event, const BotContext& bot);

// The recorded name, colour codes included; "Player#3" when nobody is in slot 3.
std::string player_name(const BotContext& bot, std::int64_t slot);

// The name of the player who has just left that slot: he is out of the table before anybody hears
// of it. "Player#3" when nobody was in slot 3.
std::string name_of_leaver(const BotContext& bot, std::int64_t slot);

// The stored player in that slot; 0 when nobody is there or he is not stored.
std::int64_t database_id(const BotContext& bot, std::int64_t slot);

// Tells a player why he has to go and removes him. Who cannot be told stays.
void tell_and_kick(const BotContext& bot, std::int64_t slot, std::string_view text,
                   std::string_view reason);

// Players from that level on are spared by a rule. Real rights count, not the level shown.
inline bool is_immune(const Client& player, std::uint32_t immune_level) {
    return player.level() >= immune_level;
}

}  // namespace qv
