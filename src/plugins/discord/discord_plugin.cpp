#include "plugins/discord/discord_plugin.h"

#include <fmt/format.h>

#include <limits>
#include <utility>

#include "base/log.h"
#include "core/colors.h"
#include "plugins/support/players.h"
#include "record/json.h"

namespace qv {
namespace {

std::string plain_name(const BotContext& bot, std::int64_t slot) {
    return strip_colors(player_name(bot, slot));
}

}  // namespace

DiscordPlugin::DiscordPlugin()
    : PluginWith("Discord", {.name = "discord",
                             .description = "Relays game events to Discord via webhooks",
                             .after_plugins = {"admin"}}),
      http_({.timeout = std::chrono::seconds(5), .is_address_secret = true}) {
    const auto relay_chat = [this](EventKey key, std::string_view prefix) {
        on({key},
           [=, this](const Event& event, const BotContext& bot) { said(prefix, event, bot); });
    };
    const auto relay_penalty = [this](EventKey key, std::string_view sign, std::string_view what) {
        on({key}, [=, this](const Event& event, const BotContext& bot) {
            punished(sign, what, event, bot);
        });
    };
    relay_chat("EVT_CLIENT_SAY", "");
    relay_chat("EVT_CLIENT_TEAM_SAY", "[TEAM] ");
    on({"EVT_CLIENT_AUTH"}, &DiscordPlugin::connected);
    on({"EVT_CLIENT_DISCONNECT"}, &DiscordPlugin::disconnected);
    on({"EVT_CLIENT_KILL", "EVT_CLIENT_KILL_TEAM"}, &DiscordPlugin::killed);
    on({"EVT_GAME_MAP_CHANGE"}, &DiscordPlugin::map_changed);
    relay_penalty("EVT_CLIENT_KICK", "🚫", "kicked");
    relay_penalty("EVT_CLIENT_BAN", "⛔", "banned");
    relay_penalty("EVT_CLIENT_BAN_TEMP", "⛔", "temp-banned");
    relay_penalty("EVT_CLIENT_WARN", "⚠️", "warned");
    on({"EVT_GAME_ROUND_START"}, &DiscordPlugin::round_started);
}

void DiscordPlugin::settings_loaded() {
    const DiscordSettings& s = settings();
    if (s.webhook_url.empty() && s.chat_webhook_url.empty() && s.admin_webhook_url.empty() &&
        s.events_webhook_url.empty()) {
        log::warn("Discord plugin: no webhook URLs configured — messages will not be sent");
    }
}

void DiscordPlugin::on_startup() {
    log::info("Discord plugin started", {{"fallback", !settings().webhook_url.empty()},
                                         {"chat", !settings().chat_webhook_url.empty()},
                                         {"admin", !settings().admin_webhook_url.empty()},
                                         {"events", !settings().events_webhook_url.empty()}});
}

void DiscordPlugin::said(std::string_view prefix, const Event& event, const BotContext& bot) {
    if (!settings().relay_chat || !event.client_id || !event.text()) return;
    send_webhook("chat", fmt::format("{}**{}**: {}", prefix, plain_name(bot, *event.client_id),
                                     strip_colors(*event.text())));
}

void DiscordPlugin::connected(const Event& event, const BotContext& bot) {
    if (!settings().relay_connections || !event.client_id) return;
    // The game connects everyone anew at each map, and names his account later.
    if (std::exchange(is_connected_[visit_in(bot, *event.client_id)], true)) return;
    send_webhook("events", fmt::format("📥 **{}** connected", plain_name(bot, *event.client_id)));
}

void DiscordPlugin::disconnected(const Event& event, const BotContext& bot) {
    if (!settings().relay_connections || !event.client_id) return;
    send_webhook("events", fmt::format("📤 **{}** disconnected",
                                       strip_colors(name_of_leaver(bot, *event.client_id))));
}

void DiscordPlugin::killed(const Event& event, const BotContext& bot) {
    const Kill* kill = event.kill();
    if (!settings().relay_kills || !kill || !event.client_id || !event.target_id) return;
    const std::string location =
        kill->hit_location.empty() ? "" : fmt::format(" ({})", kill->hit_location);
    send_webhook("events",
                 fmt::format("💀 **{}** killed **{}** with {}{}", plain_name(bot, *event.client_id),
                             plain_name(bot, *event.target_id), kill->weapon, location));
}

void DiscordPlugin::map_changed(const Event& event, const BotContext&) {
    const auto* change = std::get_if<MapChange>(&event.data);
    if (!settings().relay_map_changes || !change) return;
    send_webhook("events", fmt::format("🗺️ Map changed: **{}** → **{}**",
                                       change->old_map.value_or("unknown"), change->new_map));
}

void DiscordPlugin::round_started(const Event&, const BotContext& bot) {
    if (!settings().relay_map_changes) return;
    send_webhook("events",
                 fmt::format("🏁 Round started on **{}** ({} players)",
                             bot.game.get().map_name.value_or("unknown"), bot.clients.count()));
}

void DiscordPlugin::punished(std::string_view sign, std::string_view what, const Event& event,
                             const BotContext& bot) {
    if (!settings().relay_admin_actions || !event.client_id) return;
    const std::string reason = event.text() ? strip_colors(*event.text()) : "";
    send_webhook("admin",
                 fmt::format("{} **{}** was {}{}{}", sign, plain_name(bot, *event.client_id), what,
                             reason.empty() ? "" : ": ", reason));
}

void DiscordPlugin::send_webhook(std::string_view category, std::string_view text) {
    const DiscordSettings& s = settings();
    const std::string& own = category == "chat"    ? s.chat_webhook_url
                             : category == "admin" ? s.admin_webhook_url
                                                   : s.events_webhook_url;
    const std::string& url = own.empty() ? s.webhook_url : own;
    if (url.empty()) return;
    // Without allowed_mentions, a player who types "@everyone" would ping the whole channel.
    const std::string notice = record::to_json({{"allowed_mentions", {{"parse", Json::array()}}},
                                                {"content", text},
                                                {"username", s.bot_name}});
    const auto pause = s.rate_limit_ms;
    background_.run([=, this](const std::stop_token& stop) {
        if (milliseconds_since_attempt(url) < pause) return;
        post(url, notice, category, stop);
        last_attempts_[url] = std::chrono::steady_clock::now();
    });
}

std::uint64_t DiscordPlugin::milliseconds_since_attempt(const std::string& url) const {
    const auto last = last_attempts_.find(url);
    if (last == last_attempts_.end()) return std::numeric_limits<std::uint64_t>::max();
    const auto elapsed = std::chrono::steady_clock::now() - last->second;
    return std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
}

void DiscordPlugin::post(const std::string& url, const std::string& notice,
                         std::string_view category, const std::stop_token& stop) {
    try {
        const net::HttpResponse answer = http_.post(url, notice, "application/json", stop);
        if (answer.ok()) return;
        log::warn("Discord webhook returned non-success status",
                  {{"status", answer.status}, {"category", category}});
    } catch (const net::HttpError& error) {
        log::error("Failed to send Discord webhook",
                   {{"error", error.what()}, {"category", category}});
    }
}

}  // namespace qv
