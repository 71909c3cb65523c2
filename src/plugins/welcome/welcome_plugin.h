#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct WelcomeSettings {
    std::string new_player_message =
        "^7Welcome to the server, ^2$name^7! Type ^3!help^7 for commands.";
    std::string returning_player_message =
        "^7Welcome back, ^2$name^7! You were last seen ^3$last_visit^7.";

    static auto table() {
        return std::tuple(
            setting("new_player_message", &WelcomeSettings::new_player_message,
                    "Message for new players",
                    "Private message sent on a player's first visit. Placeholder: $name"),
            setting("returning_player_message", &WelcomeSettings::returning_player_message,
                    "Message for returning players",
                    "Private message sent on later visits. Placeholders: $name and $last_visit"));
    }
};

// Greets each player once per connection: privately, or in public chat if they have set their own
// greeting with "!setgreeting".
class WelcomePlugin : public PluginWith<WelcomeSettings> {
public:
    WelcomePlugin();
    void on_startup() override;

    // Without a last visit "$last_visit" becomes "never".
    static std::string format_message(std::string_view message, std::string_view name,
                                      std::optional<std::string_view> last_visit);

private:
    void greet(const Event& event, const BotContext& bot);
    void on_chat(const Event& event, const BotContext& bot);
    std::string set_greeting(const BotContext& bot, const Client& player, std::string_view text);

    PerPlayer<bool> is_welcomed_;
};

}  // namespace qv
