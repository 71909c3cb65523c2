#include "plugins/censorurt/censorurt_plugin.h"

#include "base/log.h"
#include "core/colors.h"
#include "plugins/support/forbidden_texts.h"
#include "plugins/support/players.h"

namespace qv {

CensorurtPlugin::CensorurtPlugin()
    : PluginWith("Name filter", {.name = "censorurt",
                                 .description = "Urban Terror specific name/clan tag censoring",
                                 .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_AUTH"}, &CensorurtPlugin::check_joined);
    on({"EVT_CLIENT_NAME_CHANGE"}, &CensorurtPlugin::check_new_name);
    settings_loaded();
}

void CensorurtPlugin::settings_loaded() {
    banned_names_ = compile_patterns(settings().banned_names, info().name, "banned_names");
    action_ = name_action(settings().action);
}

void CensorurtPlugin::on_startup() {
    log::info("CensorUrt plugin started",
              {{"banned_patterns", banned_names_.size()}, {"action", record::word(action_)}});
}

void CensorurtPlugin::check_joined(const Event& event, const BotContext& bot) {
    if (const auto player = identified_player(event, bot)) {
        check(bot, *event.client_id, player->name, "Banned name detected on auth");
    }
}

void CensorurtPlugin::check_new_name(const Event& event, const BotContext& bot) {
    if (event.client_id && event.text()) {
        check(bot, *event.client_id, *event.text(), "Banned name detected on name change");
    }
}

void CensorurtPlugin::check(const BotContext& bot, std::int64_t slot, std::string_view name,
                            std::string_view log_text) const {
    const Pattern* found = first_match(banned_names_, strip_colors(name));
    if (!found) return;
    log::info(log_text, {{"client", slot},
                         {"name", name},
                         {"pattern", found->text()},
                         {"action", record::word(action_)}});
    remove_for_name(bot, slot, *found, action_, info().name);
}

}  // namespace qv
