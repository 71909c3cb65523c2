#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct LoginSettings {
    std::uint32_t min_level = 20;

    static auto table() {
        return std::tuple(
            setting("min_level", &LoginSettings::min_level, "Minimum level",
                    "Lowest admin level that can use !login. Commands work without logging in"));
    }
};

// Implements "!setpassword" and "!login". The login state lasts until the player disconnects; no
// command requires it.
class LoginPlugin : public PluginWith<LoginSettings> {
public:
    LoginPlugin();
    void on_startup() override;

private:
    void on_chat(const Event& event, const BotContext& bot);
    std::string log_in(const BotContext& bot, const Client& player, std::string_view password);
    std::string set_password(const BotContext& bot, const Client& player,
                             std::string_view password);
};

}  // namespace qv
