#pragma once

#include <cstdint>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct PingWatchSettings {
    std::uint32_t max_ping = 250;
    std::uint32_t warn_threshold = 200;
    std::uint32_t max_warnings = 3;

    static auto table() {
        return std::tuple(setting("max_ping", &PingWatchSettings::max_ping, "Maximum ping (ms)",
                                  "Has no effect: pings are not checked"),
                          setting("warn_threshold", &PingWatchSettings::warn_threshold,
                                  "Warning threshold (ms)", "Has no effect: pings are not checked"),
                          setting("max_warnings", &PingWatchSettings::max_warnings, "Warning limit",
                                  "Has no effect: pings are not checked"));
    }
};

// Only loads its settings: pings are not checked.
class PingWatchPlugin : public PluginWith<PingWatchSettings> {
public:
    PingWatchPlugin();
    void on_startup() override;
};

}  // namespace qv
