#include "plugins/censor/censor_plugin.h"

#include <fmt/format.h>

#include "base/log.h"
#include "plugins/commands/chat_commands.h"
#include "plugins/support/forbidden_texts.h"
#include "plugins/support/penalties.h"
#include "plugins/support/players.h"

namespace qv {

CensorPlugin::CensorPlugin()
    : PluginWith("Language filter", {.name = "censor",
                                     .description = "Warns and then kicks for offensive language, "
                                                    "and kicks or bans for an offensive new name",
                                     .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &CensorPlugin::check_words);
    on({"EVT_CLIENT_NAME_CHANGE"}, &CensorPlugin::check_name);
}

void CensorPlugin::settings_loaded() {
    bad_words_ = compile_patterns(settings().bad_words, info().name, "bad_words");
    bad_names_ = compile_patterns(settings().bad_names, info().name, "bad_names");
    name_action_ = name_action(settings().action);
}

void CensorPlugin::on_startup() {
    log::info("Censor plugin started", {{"bad_words", bad_words_.size()},
                                        {"bad_names", bad_names_.size()},
                                        {"name_action", record::word(name_action_)}});
}

void CensorPlugin::check_name(const Event& event, const BotContext& bot) {
    const std::string* name = event.text();
    if (!name || !event.client_id) return;
    const Pattern* found = first_match(bad_names_, *name);
    if (!found) return check_words(event, bot);
    log::warn("Bad name detected", {{"client", *event.client_id},
                                    {"name", *name},
                                    {"pattern", found->text()},
                                    {"action", record::word(name_action_)}});
    remove_for_name(bot, *event.client_id, *found, name_action_, info().name);
}

void CensorPlugin::check_words(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    if (!text || !event.client_id || !first_match(bad_words_, *text)) return;
    const std::int64_t slot = *event.client_id;
    const auto player = player_in(bot, slot);
    if (player && is_moderator_command(*text, *player)) return;
    const std::uint32_t count = ++violations_[visit_in(bot, slot)];
    log::warn("Bad word detected", {{"client", slot}, {"text", *text}, {"warns", count}});
    if (count < settings().max_warnings) {
        bot.message(slot_text(slot), fmt::format("^1{} ^7({}/{})", settings().warn_message, count,
                                                 settings().max_warnings));
        return;
    }
    const std::int64_t id = database_id(bot, slot);
    const Delivery kick =
        tell_and_kick(bot, slot, "^1Kicked for repeated offensive language", "Offensive language");
    violations_.erase(slot);
    if (kick != Delivery::cancelled) {
        record_penalty(bot, PenaltyType::Kick, id, "Repeated offensive language", info().name);
    }
}

}  // namespace qv
