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
            setting("mode", &CountryFilterSettings::mode, "Kind of list",
                    "Whether the countries are the only ones allowed or the ones refused. Only "
                    "shown in the log; nobody is removed for his country")
                .choices({"blocklist", "allowlist"}),
            setting("kick_message", &CountryFilterSettings::kick_message, "Message",
                    "Without effect: nobody is removed for his country"),
            setting("countries", &CountryFilterSettings::countries, "Countries",
                    "Codes of two letters, such as US"));
    }
};

// Only loads its settings: the bot has no country data, so nobody is refused.
class CountryFilterPlugin : public PluginWith<CountryFilterSettings> {
public:
    CountryFilterPlugin();
    void on_startup() override;
};

}  // namespace qv
