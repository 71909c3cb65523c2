#include "plugins/headshotcounter/headshotcounter_plugin.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <string>

#include "base/log.h"
#include "base/text.h"
#include "plugins/support/players.h"

namespace qv {
namespace {

bool is_headshot(const Kill& kill) {
    const std::string& location = kill.hit_location;
    return equal_ignoring_ascii_case(location, "HEAD") ||
           equal_ignoring_ascii_case(location, "HELMET") || location == "1";
}

// "75%"
std::string percent(double ratio) {
    return fmt::format("{:.0f}%", ratio * 100);
}

}  // namespace

HeadshotCounterPlugin::HeadshotCounterPlugin()
    : PluginWith("Headshot counter",
                 {.name = "headshotcounter",
                  .description =
                      "Has no effect: it never sees a headshot, so it detects and bans no aimbots",
                  .games = {"iourt43"},
                  .after_plugins = {"admin"}}) {
    on({"EVT_CLIENT_KILL"}, &HeadshotCounterPlugin::count);
    on({"EVT_CLIENT_SAY", "EVT_CLIENT_TEAM_SAY"}, &HeadshotCounterPlugin::on_chat);
    on({"EVT_GAME_MAP_CHANGE", "EVT_GAME_EXIT"},
       [this](const Event&, const BotContext&) { records_.clear(); });
}

void HeadshotCounterPlugin::on_startup() {
    log::info(fmt::format(
        "HeadshotCounter plugin started — warn_ratio={}, ban_ratio={}, "
        "min_kills={}",
        percent(settings().warn_ratio), percent(settings().ban_ratio), settings().min_kills));
}

void HeadshotCounterPlugin::count(const Event& event, const BotContext& bot) {
    if (!event.kill() || !event.client_id) return;
    const std::int64_t killer = *event.client_id;
    Record& record = records_[visit_in(bot, killer)];
    ++record.kills;
    if (is_headshot(*event.kill())) {
        ++record.headshots;
        record.best_streak = std::max(record.best_streak, ++record.streak);
        const std::uint32_t interval = settings().announce_interval;
        const auto player = player_in(bot, killer);
        if (interval > 0 && record.streak % interval == 0 && player) {
            bot.say(fmt::format("^2{} ^7is on a ^1{} ^7headshot streak! ({}/{} = {} HS)",
                                player->name, record.streak, record.headshots, record.kills,
                                percent(record.ratio())));
        }
    } else {
        record.streak = 0;
    }
    if (record.headshots > 0 && record.kills >= settings().min_kills)
        check_ratio(bot, killer, record);
}

void HeadshotCounterPlugin::check_ratio(const BotContext& bot, std::int64_t killer,
                                        Record& record) {
    const std::string ratio = percent(record.ratio());
    const auto player = player_in(bot, killer);
    if (record.ratio() >= settings().ban_ratio) {
        if (!player) return;
        log::warn("HeadshotCounter auto-tempbanning for suspected aimbot",
                  {{"player", player->name},
                   {"ratio", ratio},
                   {"kills", record.kills},
                   {"headshots", record.headshots}});
        bot.say(
            fmt::format("^1ALERT: ^2{} ^7has been auto-banned — {} headshot ratio ({}/{} "
                        "kills)",
                        player->name, ratio, record.headshots, record.kills));
        bot.temp_ban(*player, fmt::format("Suspected aimbot ({} headshot ratio)", ratio),
                     settings().ban_duration, {}, info().name);
        records_.erase(killer);
    } else if (record.ratio() >= settings().warn_ratio && !record.warned) {
        record.warned = true;
        if (!player) return;
        log::warn("HeadshotCounter warning player for high headshot ratio",
                  {{"player", player->name}, {"ratio", ratio}});
        bot.message(*player->cid,
                    fmt::format("^3WARNING: ^7Your headshot ratio ({}) is being monitored", ratio));
    }
}

void HeadshotCounterPlugin::on_chat(const Event& event, const BotContext& bot) {
    const std::string* text = event.text();
    const auto caller = player_in(bot, event.client_id);
    if (!text || !caller || (!text->starts_with("!hs") && !text->starts_with("!headshots"))) return;

    const std::size_t blank = std::min(text->find(' '), text->size());
    const std::string_view query = trim(std::string_view(*text).substr(blank));
    std::vector<Client> subjects = {*caller};
    if (!query.empty()) subjects = bot.clients.find_by_name(query);
    if (subjects.size() != 1) {
        return bot.message(*caller->cid,
                           fmt::format("No single player found matching '{}'", query));
    }
    const Client& subject = subjects.front();
    const Record* record = records_.find(visit_of(subject));
    if (!record) return bot.message(*caller->cid, "^7No headshot data recorded yet");
    bot.message(*caller->cid,
                fmt::format("^7{}: ^2{} ^7kills, ^1{} ^7headshots ({}), best streak: ^3{}",
                            subject.name, record->kills, record->headshots,
                            percent(record->ratio()), record->best_streak));
}

}  // namespace qv
