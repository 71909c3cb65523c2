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
            setting("webhook_url", &S::webhook_url, "Webhook",
                    "Gets every notice that has no webhook of its own below"),
            setting("chat_webhook_url", &S::chat_webhook_url, "Webhook for chat",
                    "Gets what players say"),
            setting("admin_webhook_url", &S::admin_webhook_url, "Webhook for administrators",
                    "Gets kicks, bans and warnings"),
            setting("events_webhook_url", &S::events_webhook_url, "Webhook for events",
                    "Gets what happens in the game"),
            setting("bot_name", &S::bot_name, "Name", "The user name shown with each message"),
            setting("relay_chat", &S::relay_chat, "Chat", "Public and team chat"),
            setting("relay_kills", &S::relay_kills, "Kills", "Who killed whom, and with what"),
            setting("relay_connections", &S::relay_connections, "Connections",
                    "Connects and disconnects"),
            setting("relay_admin_actions", &S::relay_admin_actions, "Penalties",
                    "Kicks, bans and warnings"),
            setting("relay_map_changes", &S::relay_map_changes, "Maps and rounds",
                    "Each new map and the start of each round"),
            setting("rate_limit_ms", &S::rate_limit_ms, "Pause (ms)",
                    "A notice that follows another one to the same webhook sooner is dropped"));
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
