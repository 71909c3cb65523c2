#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/bot_context.h"

namespace qv {

// Events name players by the number of their slot; the player table and the game by its text.
std::string slot_text(std::int64_t slot);

// The player in that slot; nothing when the event names no slot or nobody is there.
std::optional<Client> player_in(const BotContext& bot, std::optional<std::int64_t> slot);

// The recorded name, colour codes included; "Player#3" when nobody is in slot 3.
std::string player_name(const BotContext& bot, std::int64_t slot);

// Players from that level on are spared by a rule. Real rights count, not the level shown.
inline bool is_immune(const Client& player, std::uint32_t immune_level) {
    return player.level() >= immune_level;
}

}  // namespace qv
