#include "plugins/all_plugins.h"

#include <algorithm>

#include "base/error_prefix.h"
#include "base/text.h"
#include "plugins/admin/admin_plugin.h"
#include "plugins/adv/adv_plugin.h"
#include "plugins/afk/afk_plugin.h"
#include "plugins/callvote/callvote_plugin.h"
#include "plugins/censor/censor_plugin.h"
#include "plugins/censorurt/censorurt_plugin.h"
#include "plugins/chatlogger/chatlogger_plugin.h"
#include "plugins/countryfilter/countryfilter_plugin.h"
#include "plugins/customcommands/customcommands_plugin.h"
#include "plugins/discord/discord_plugin.h"
#include "plugins/firstkill/firstkill_plugin.h"
#include "plugins/flagannounce/flagannounce_plugin.h"
#include "plugins/follow/follow_plugin.h"
#include "plugins/geowelcome/geowelcome_plugin.h"
#include "plugins/headshotcounter/headshotcounter_plugin.h"
#include "plugins/login/login_plugin.h"
#include "plugins/makeroom/makeroom_plugin.h"
#include "plugins/mapconfig/mapconfig_plugin.h"
#include "plugins/namechecker/namechecker_plugin.h"
#include "plugins/nickreg/nickreg_plugin.h"
#include "plugins/pingwatch/pingwatch_plugin.h"
#include "plugins/poweradminurt/poweradminurt_plugin.h"
#include "plugins/scheduler/scheduler_plugin.h"
#include "plugins/spamcontrol/spamcontrol_plugin.h"
#include "plugins/spawnkill/spawnkill_plugin.h"
#include "plugins/specchecker/specchecker_plugin.h"
#include "plugins/spree/spree_plugin.h"
#include "plugins/stats/stats_plugin.h"
#include "plugins/tk/tk_plugin.h"
#include "plugins/vpncheck/vpncheck_plugin.h"
#include "plugins/welcome/welcome_plugin.h"
#include "plugins/xlrstats/xlrstats_plugin.h"

namespace qv {
namespace {

void check_settings(const std::string& plugin, const Json& values) {
    const std::vector<PluginCatalogEntry> entries = catalog();
    const auto entry = std::ranges::find(entries, plugin, &PluginCatalogEntry::name);
    if (entry == entries.end()) return;
    for (const SettingField& field : entry->schema.fields) {
        if (!field.check_entry) continue;
        std::vector<std::string> list;
        settings::assign(values.value(field.key, Json()), list);
        for (const std::string& element : list) {
            if (trim(element).empty()) continue;  // the web interface does not show it
            with_error_prefix(fmt::format("{}.{}: '{}'", plugin, field.key, element),
                              [&] { field.check_entry(element); });
        }
    }
}

}  // namespace

std::vector<std::unique_ptr<BuiltInPlugin>> make_plugins() {
    const auto commands = std::make_shared<CommandState>();
    auto nicknames = std::make_unique<NickregPlugin>();
    std::vector<std::unique_ptr<BuiltInPlugin>> plugins;
    plugins.push_back(std::make_unique<AdminPlugin>(commands));
    plugins.push_back(std::make_unique<PowerAdminUrtPlugin>(commands));
    plugins.push_back(std::make_unique<CensorPlugin>());
    plugins.push_back(std::make_unique<CensorurtPlugin>());
    plugins.push_back(std::make_unique<SpamControlPlugin>());
    plugins.push_back(std::make_unique<TkPlugin>());
    plugins.push_back(std::make_unique<WelcomePlugin>());
    plugins.push_back(std::make_unique<GeowelcomePlugin>());
    plugins.push_back(std::make_unique<ChatLogPlugin>());
    plugins.push_back(std::make_unique<PingWatchPlugin>());
    plugins.push_back(std::make_unique<CountryFilterPlugin>());
    plugins.push_back(std::make_unique<StatsPlugin>());
    plugins.push_back(std::make_unique<XlrstatsPlugin>());
    plugins.push_back(std::make_unique<NameCheckerPlugin>(*nicknames));
    plugins.push_back(std::make_unique<SpecCheckerPlugin>());
    plugins.push_back(std::make_unique<HeadshotCounterPlugin>());
    plugins.push_back(std::make_unique<AdvPlugin>());
    plugins.push_back(std::make_unique<AfkPlugin>());
    plugins.push_back(std::make_unique<CallvotePlugin>());
    plugins.push_back(std::make_unique<CustomcommandsPlugin>(commands));
    plugins.push_back(std::make_unique<DiscordPlugin>());
    plugins.push_back(std::make_unique<FirstkillPlugin>());
    plugins.push_back(std::make_unique<FlagannouncePlugin>());
    plugins.push_back(std::make_unique<FollowPlugin>());
    plugins.push_back(std::make_unique<LoginPlugin>());
    plugins.push_back(std::make_unique<MakeroomPlugin>());
    plugins.push_back(std::make_unique<MapconfigPlugin>());
    plugins.push_back(std::move(nicknames));
    plugins.push_back(std::make_unique<SchedulerPlugin>());
    plugins.push_back(std::make_unique<SpawnkillPlugin>());
    plugins.push_back(std::make_unique<SpreePlugin>());
    plugins.push_back(std::make_unique<VpncheckPlugin>());
    return plugins;
}

std::vector<PluginCatalogEntry> catalog() {
    std::vector<PluginCatalogEntry> entries;
    for (const auto& plugin : make_plugins()) entries.push_back(plugin->catalog_entry());
    return entries;
}

void check_changed_plugins(const Json& before, const Json& after) {
    for (const Json& entry : after) {
        const std::string name = entry.value("name", "");
        const Json values = entry.value("settings", Json());
        const bool is_unchanged = std::any_of(before.begin(), before.end(), [&](const Json& old) {
            return old.is_object() && old.value("name", "") == name &&
                   old.value("settings", Json()) == values;
        });
        if (values.is_object() && !is_unchanged) check_settings(name, values);
    }
}

}  // namespace qv
