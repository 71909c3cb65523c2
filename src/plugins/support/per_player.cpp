#include "plugins/support/per_player.h"

#include "plugins/support/players.h"

namespace qv {

Visit visit_of(const Client& player) {
    return {player.cid ? slot_number(*player.cid).value_or(0) : 0, player.serial};
}

Visit visit_in(const BotContext& bot, std::int64_t slot) {
    const std::optional<Client> player = player_in(bot, slot);
    return {slot, player ? player->serial : 0};
}

}  // namespace qv
