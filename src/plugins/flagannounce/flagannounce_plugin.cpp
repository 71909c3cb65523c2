#include "plugins/flagannounce/flagannounce_plugin.h"

#include <fmt/format.h>

#include <string_view>

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

FlagannouncePlugin::FlagannouncePlugin()
    : PluginWith("Flag announcements",
                 {.name = "flagannounce", .description = "Announces flag events with big text"}) {
    const auto announce = [this](EventKey key, std::string_view action) {
        on({key}, [action](const Event& event, const BotContext& bot) {
            if (!event.client_id) return;
            bot.bigtext(fmt::format("^2{} {}", player_name(bot, *event.client_id), action));
        });
    };
    announce("EVT_CLIENT_FLAG_PICKUP", "^7picked up the flag!");
    announce("EVT_CLIENT_FLAG_DROPPED", "^7dropped the flag!");
    announce("EVT_CLIENT_FLAG_CAPTURED", "^3CAPTURED ^7the flag!");
    announce("EVT_CLIENT_FLAG_RETURNED", "^7returned the flag!");
}

void FlagannouncePlugin::on_startup() {
    log::info("Flagannounce plugin started");
}

}  // namespace qv
