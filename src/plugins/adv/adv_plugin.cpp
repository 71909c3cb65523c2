#include "plugins/adv/adv_plugin.h"

#include "base/log.h"

namespace qv {

AdvPlugin::AdvPlugin()
    : PluginWith("Advertisements",
                 {.name = "adv", .description = "Rotating server advertisement messages"}) {
    on({"EVT_GAME_ROUND_START"}, &AdvPlugin::say_next);
}

void AdvPlugin::on_startup() {
    log::info("Adv plugin started",
              {{"count", settings().messages.size()}, {"interval", settings().interval_secs}});
}

void AdvPlugin::say_next(const Event&, const BotContext& bot) {
    const auto& messages = settings().messages;
    bot.say(messages[next_++ % messages.size()]);
}

}  // namespace qv
