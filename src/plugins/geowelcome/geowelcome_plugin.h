#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "net/http_client.h"
#include "plugins/support/background.h"
#include "plugins/support/built_in_plugin.h"
#include "plugins/support/per_player.h"

namespace qv {

struct GeowelcomeSettings {
    std::string welcome_message = "^7Player ^2$name ^7connected from ^3$country";
    bool announce_public = true;
    std::string geoip_api_url =
        "http://geoip.quorvane.invalid/json/$ip?fields=status,country,countryCode";

    static auto table() {
        return std::tuple(
            setting("welcome_message", &GeowelcomeSettings::welcome_message, "Message",
                    "Placeholders: $name, $country and $country_code"),
            setting("announce_public", &GeowelcomeSettings::announce_public, "Announce publicly",
                    "If disabled, only the connecting player sees the message"),
            setting("geoip_api_url", &GeowelcomeSettings::geoip_api_url, "GeoIP service URL",
                    "URL of a JSON GeoIP service; $ip is replaced by the player's IP address. No "
                    "lookups are made until you change the default"));
    }
};

// Announces a joining player's country, looked up through a web service.
class GeowelcomePlugin : public PluginWith<GeowelcomeSettings> {
public:
    GeowelcomePlugin();
    void on_startup() override;

private:
    struct Country {
        std::string name;
        std::string code;
    };

    void look_up(const Event& event, const BotContext& bot);
    std::optional<Country> lookup_country(const std::string& url, const std::string& ip,
                                          const std::stop_token& stop) const;

    PerPlayer<bool> is_looked_up_;
    const net::HttpClient http_;
    Background background_{info().name};
};

}  // namespace qv
