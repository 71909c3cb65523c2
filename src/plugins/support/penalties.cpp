#include "plugins/support/penalties.h"

#include <exception>
#include <string>

#include "base/log.h"

namespace qv {

void record_penalty(const BotContext& bot, PenaltyType type, std::int64_t client_id,
                    std::string_view reason, std::string_view plugin) {
    if (client_id <= 0) return;
    Penalty penalty;
    penalty.penalty_type = type;
    penalty.client_id = client_id;
    penalty.reason = reason;
    penalty.keyword = plugin;
    try {
        bot.storage.save_penalty(penalty);
    } catch (const std::exception& error) {
        log::warn(fmt::format("Failed to record {} penalty", plugin),
                  {{"error", error.what()}, {"client", client_id}});
    }
}

}  // namespace qv
