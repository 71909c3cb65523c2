#include "plugins/support/players.h"

namespace qv {

std::string slot_text(std::int64_t slot) {
    return std::to_string(slot);
}

std::optional<Client> player_in(const BotContext& bot, std::optional<std::int64_t> slot) {
    if (!slot) return std::nullopt;
    return bot.clients.get_by_cid(slot_text(*slot));
}

std::optional<Client> identified_player(const Event& event, const BotContext& bot) {
    return event.text() ? std::nullopt : player_in(bot, event.client_id);
}

std::string player_name(const BotContext& bot, std::int64_t slot) {
    const std::optional<Client> player = player_in(bot, slot);
    return player ? player->name : "Player#" + slot_text(slot);
}

std::string disconnected_name(const BotContext& bot, std::int64_t slot) {
    const std::string name = bot.clients.previous_name(slot_text(slot));
    return player_in(bot, slot) || name.empty() ? player_name(bot, slot) : name;
}

std::int64_t database_id(const BotContext& bot, std::int64_t slot) {
    const std::optional<Client> player = player_in(bot, slot);
    return player ? player->id : 0;
}

Delivery tell_and_kick(const BotContext& bot, std::int64_t slot, std::string_view text,
                       std::string_view reason) {
    bot.message(slot_text(slot), text);
    return bot.kick(slot_text(slot), reason);
}

}  // namespace qv
