#pragma once

#include <string>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct CountryFilterSettings {
    std::string mode = "blocklist";
    std::string kick_message = "Your country is not allowed on this server.";
    std::vector<std::string> countries;

    static auto table() {
        return std::tuple(
            setting("mode", &CountryFilterSettings::mode, "Mode",
                    "Whether the listed countries are blocked or allowed. Has no effect: countries "
                    "are not checked")
                .choices({"blocklist", "allowlist"}),
            setting("kick_message", &CountryFilterSettings::kick_message, "Kick message",
                    "Has no effect: countries are not checked"),
            setting("countries", &CountryFilterSettings::countries, "Countries",
                    "Two-letter country codes, e.g. US. Has no effect: countries are not checked"));
    }
};

// Only loads its settings: the bot has no country data, so nobody is refused.
class CountryFilterPlugin : public PluginWith<CountryFilterSettings> {
public:
    CountryFilterPlugin();
    void on_startup() override;
};

}  // namespace qv
