#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct AddressRange {
    std::uint32_t first;
    std::uint32_t last;
};
// Parses "10.0.0.0-10.0.0.255". Throws Error if the text is malformed.
AddressRange read_address_range(std::string_view text);

struct VpncheckSettings {
    std::string kick_reason = "VPN/Proxy connections are not allowed on this server.";
    std::vector<std::string> blocked_ranges;

    static auto table() {
        return std::tuple(
            setting("kick_reason", &VpncheckSettings::kick_reason, "Kick reason",
                    "Written to the bot's log; the player does not see it"),
            setting("blocked_ranges", &VpncheckSettings::blocked_ranges, "Blocked IP ranges",
                    "IPv4 address ranges, e.g. 10.0.0.0-10.255.255.255")
                .checked_by(read_address_range));
    }
};

// Kicks players whose address is in a configured VPN or proxy range.
class VpncheckPlugin : public PluginWith<VpncheckSettings> {
public:
    VpncheckPlugin();
    void on_startup() override;

private:
    void settings_loaded() override;
    void check(const Event& event, const BotContext& bot);

    std::vector<AddressRange> blocked_;
};

}  // namespace qv
