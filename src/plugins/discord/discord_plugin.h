#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/http_client.h"
#include "plugins/support/background.h"
#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct DiscordSettings {
    std::string webhook_url;
    std::string chat_webhook_url;
    std::string admin_webhook_url;
    std::string events_webhook_url;
    std::string bot_name = "QV Bot";
    bool relay_chat = true;
    bool relay_kills = false;
    bool relay_connections = true;
    bool relay_admin_actions = true;
    bool relay_map_changes = true;
    std::uint64_t rate_limit_ms = 1000;

    static auto table() {
        using S = DiscordSettings;
        return std::tuple(
            setting("webhook_url", &S::webhook_url, "Default webhook URL",
                    "Used for every category that has no webhook URL of its own"),
            setting("chat_webhook_url", &S::chat_webhook_url, "Chat webhook URL",
                    "Receives chat messages"),
            setting("admin_webhook_url", &S::admin_webhook_url, "Admin webhook URL",
                    "Receives kicks, bans and warnings"),
            setting("events_webhook_url", &S::events_webhook_url, "Events webhook URL",
                    "Receives connections, kills, map changes and round starts"),
            setting("bot_name", &S::bot_name, "Bot name",
                    "User name shown on Discord messages. If empty, the webhook's own is shown"),
            setting("relay_chat", &S::relay_chat, "Relay chat", "Send public and team chat"),
            setting("relay_kills", &S::relay_kills, "Relay kills",
                    "Send each kill with its killer, victim and weapon"),
            setting("relay_connections", &S::relay_connections, "Relay connections",
                    "Send a message when a player connects or disconnects"),
            setting("relay_admin_actions", &S::relay_admin_actions, "Relay admin actions",
                    "Send kicks, bans and warnings"),
            setting("relay_map_changes", &S::relay_map_changes, "Relay map changes",
                    "Send map changes and round starts"),
            setting("rate_limit_ms", &S::rate_limit_ms, "Rate limit (ms)",
                    "Minimum time between messages to the same webhook. Chat and events that come "
                    "sooner are dropped"));
    }
};

// Relays game events to Discord webhooks. The URLs are secrets: anyone who knows one can post.
class DiscordPlugin : public PluginWith<DiscordSettings> {
public:
    DiscordPlugin();
    void on_startup() override;

private:
    void settings_loaded() override;

    void on_chat(std::string_view prefix, const Event& event, const BotContext& bot);
    void on_connect(const Event& event, const BotContext& bot);
    void on_disconnect(const Event& event, const BotContext& bot);
    void on_kill(const Event& event, const BotContext& bot);
    void on_map_change(const Event& event, const BotContext& bot);
    void on_round_start(const Event& event, const BotContext& bot);
    void on_penalty(std::string_view emoji, std::string_view action, const Event& event,
                    const BotContext& bot);

    // The category is "chat", "admin" or "events".
    void send_webhook(std::string_view category, std::string_view text);
    std::uint64_t milliseconds_since_attempt(const std::string& url) const;
    void post(const std::string& url, const std::string& body, std::string_view category,
              const std::stop_token& stop);

    PerPlayer<bool> is_connected_;
    const net::HttpClient http_;
    // The end of the last attempt, by URL. Used by the background thread only.
    std::map<std::string, std::chrono::steady_clock::time_point> last_attempts_;
    Background background_{info().name};
};

}  // namespace qv
