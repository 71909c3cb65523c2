#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct VpncheckSettings {
    std::string kick_reason = "VPN/Proxy connections are not allowed on this server.";
    std::vector<std::string> blocked_ranges;

    static auto table() {
        return std::tuple(
            setting("kick_reason", &VpncheckSettings::kick_reason, "Kick reason",
                    "Reason recorded when a player is kicked"),
            setting("blocked_ranges", &VpncheckSettings::blocked_ranges, "Blocked IP ranges",
                    "IPv4 address ranges, e.g. 10.0.0.0-10.255.255.255"));
    }
};

// Kicks players whose address is in a configured VPN or proxy range.
class VpncheckPlugin : public PluginWith<VpncheckSettings> {
public:
    VpncheckPlugin();
    void on_startup() override;

private:
    struct Range {
        std::uint32_t first;
        std::uint32_t last;
    };

    void settings_loaded() override;
    void check(const Event& event, const BotContext& bot);

    std::vector<Range> blocked_;
};

}  // namespace qv
