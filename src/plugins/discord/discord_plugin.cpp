#include "plugins/discord/discord_plugin.h"

#include <fmt/format.h>

#include <limits>
#include <utility>

#include "base/log.h"
#include "base/text.h"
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
           [=, this](const Event& event, const BotContext& bot) { on_chat(prefix, event, bot); });
    };
    const auto relay_penalty = [this](EventKey key, std::string_view emoji,
                                      std::string_view action) {
        on({key}, [=, this](const Event& event, const BotContext& bot) {
            on_penalty(emoji, action, event, bot);
        });
    };
    relay_chat("EVT_CLIENT_SAY", "");
    relay_chat("EVT_CLIENT_TEAM_SAY", "[TEAM] ");
    on({"EVT_CLIENT_AUTH"}, &DiscordPlugin::on_connect);
    on({"EVT_CLIENT_DISCONNECT"}, &DiscordPlugin::on_disconnect);
    on({"EVT_CLIENT_KILL", "EVT_CLIENT_KILL_TEAM"}, &DiscordPlugin::on_kill);
    on({"EVT_GAME_MAP_CHANGE"}, &DiscordPlugin::on_map_change);
    relay_penalty("EVT_CLIENT_KICK", "🚫", "kicked");
    relay_penalty("EVT_CLIENT_BAN", "⛔", "banned");
    relay_penalty("EVT_CLIENT_BAN_TEMP", "⛔", "temp-banned");
    relay_penalty("EVT_CLIENT_WARN", "⚠️", "warned");
    on({"EVT_GAME_ROUND_START"}, &DiscordPlugin::on_round_start);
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

void DiscordPlugin::on_chat(std::string_view prefix, const Event& event, const BotContext& bot) {
    if (!settings().relay_chat || !event.client_id || !event.text()) return;
    send_webhook("chat", fmt::format("{}**{}**: {}", prefix, plain_name(bot, *event.client_id),
                                     strip_colors(*event.text())));
}

void DiscordPlugin::on_connect(const Event& event, const BotContext& bot) {
    if (!settings().relay_connections || !event.client_id) return;
    // The event repeats at each map change and when the account is validated.
    if (std::exchange(is_connected_[visit_in(bot, *event.client_id)], true)) return;
    send_webhook("events", fmt::format("📥 **{}** connected", plain_name(bot, *event.client_id)));
}

void DiscordPlugin::on_disconnect(const Event& event, const BotContext& bot) {
    if (!settings().relay_connections || !event.client_id) return;
    send_webhook("events", fmt::format("📤 **{}** disconnected",
                                       strip_colors(disconnected_name(bot, *event.client_id))));
}

void DiscordPlugin::on_kill(const Event& event, const BotContext& bot) {
    const Kill* kill = event.kill();
    if (!settings().relay_kills || !kill || !event.client_id || !event.target_id) return;
    const std::string location =
        kill->hit_location.empty() ? "" : fmt::format(" ({})", kill->hit_location);
    send_webhook("events",
                 fmt::format("💀 **{}** killed **{}** with {}{}", plain_name(bot, *event.client_id),
                             plain_name(bot, *event.target_id), kill->weapon, location));
}

void DiscordPlugin::on_map_change(const Event& event, const BotContext&) {
    const auto* change = std::get_if<MapChange>(&event.data);
    if (!settings().relay_map_changes || !change) return;
    send_webhook("events", fmt::format("🗺️ Map changed: **{}** → **{}**",
                                       change->old_map.value_or("unknown"), change->new_map));
}

void DiscordPlugin::on_round_start(const Event&, const BotContext& bot) {
    if (!settings().relay_map_changes) return;
    send_webhook("events",
                 fmt::format("🏁 Round started on **{}** ({} players)",
                             bot.game.get().map_name.value_or("unknown"), bot.clients.count()));
}

void DiscordPlugin::on_penalty(std::string_view emoji, std::string_view action, const Event& event,
                               const BotContext& bot) {
    if (!settings().relay_admin_actions || !event.client_id) return;
    const std::string reason = event.text() ? strip_colors(*event.text()) : "";
    send_webhook("admin",
                 fmt::format("{} **{}** was {}{}{}", emoji, plain_name(bot, *event.client_id),
                             action, reason.empty() ? "" : ": ", reason));
}

void DiscordPlugin::send_webhook(std::string_view category, std::string_view text) {
    const DiscordSettings& s = settings();
    const std::string& category_url = category == "chat"    ? s.chat_webhook_url
                                      : category == "admin" ? s.admin_webhook_url
                                                            : s.events_webhook_url;
    const std::string& url = category_url.empty() ? s.webhook_url : category_url;
    if (url.empty()) return;
    // Without allowed_mentions, a player who types "@everyone" would ping the whole channel.
    Json message = {{"allowed_mentions", {{"parse", Json::array()}}}, {"content", text}};
    // Discord refuses a message with an empty name.
    if (!trim(s.bot_name).empty()) message["username"] = s.bot_name;
    const std::string body = record::to_json(message);
    // Chat must not displace a kick, which often follows the admin's command at once.
    const auto min_interval_ms = category == "admin" ? 0 : s.rate_limit_ms;
    background_.run([=, this](const std::stop_token& stop) {
        if (milliseconds_since_attempt(url) < min_interval_ms) return;
        post(url, body, category, stop);
        last_attempts_[url] = std::chrono::steady_clock::now();
    });
}

std::uint64_t DiscordPlugin::milliseconds_since_attempt(const std::string& url) const {
    const auto last = last_attempts_.find(url);
    if (last == last_attempts_.end()) return std::numeric_limits<std::uint64_t>::max();
    const auto elapsed = std::chrono::steady_clock::now() - last->second;
    return std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
}

void DiscordPlugin::post(const std::string& url, const std::string& body, std::string_view category,
                         const std::stop_token& stop) {
    try {
        const net::HttpResponse response = http_.post(url, body, "application/json", stop);
        if (response.ok()) return;
        log::warn("Discord webhook returned non-success status",
                  {{"status", response.status}, {"category", category}});
    } catch (const net::HttpError& error) {
        log::error("Failed to send Discord webhook",
                   {{"error", error.what()}, {"category", category}});
    }
}

}  // namespace qv
