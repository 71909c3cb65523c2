#include "plugins/spamcontrol/spamcontrol_plugin.h"

#include "base/log.h"
#include "plugins/support/players.h"

namespace qv {

SpamControlPlugin::SpamControlPlugin()
    : PluginWith(
          "Spam control",
          {.name = "spamcontrol",
           .description =
               "Warns players who flood the chat or repeat a message. Mutes and kicks nobody",
           .requires_plugins = {"admin"},
           .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &SpamControlPlugin::check);
}

void SpamControlPlugin::on_startup() {
    log::info("SpamControl plugin started", {{"max_messages", settings().max_messages},
                                             {"window_secs", settings().time_window_secs}});
}

void SpamControlPlugin::check(const Event& event, const BotContext& bot) {
    if (!event.client_id || !event.text()) return;
    const std::int64_t slot = *event.client_id;
    Chat& chat = chats_[slot];
    if (is_flooding(chat)) {
        log::warn("Spam detected: flooding", {{"client", slot}, {"count", chat.times.size()}});
        bot.message(slot_text(slot), "^1Spam warning: slow down!");
    } else if (is_repeating(chat, *event.text())) {
        log::warn("Spam detected: repeated message", {{"client", slot}, {"repeats", chat.repeats}});
        chat.repeats = 0;
        bot.message(slot_text(slot), "^1Spam warning: stop repeating!");
    }
}

bool SpamControlPlugin::is_flooding(Chat& chat) const {
    // Floating point, so that a huge window cannot overflow.
    const std::chrono::duration<double> window(settings().time_window_secs);
    const Clock::time_point now = Clock::now();
    while (!chat.times.empty() && now - chat.times.front() >= window) chat.times.pop_front();
    chat.times.push_back(now);
    return chat.times.size() > settings().max_messages;
}

bool SpamControlPlugin::is_repeating(Chat& chat, const std::string& text) const {
    const bool is_only_message = chat.times.size() == 1;  // within the window
    if (is_only_message || chat.last_message != text) {
        chat.last_message = text;
        chat.repeats = 1;
        return false;
    }
    return ++chat.repeats >= settings().max_repeats;
}

}  // namespace qv
