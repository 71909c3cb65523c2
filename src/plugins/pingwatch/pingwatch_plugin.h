#pragma once

#include <cstdint>

#include "plugins/support/built_in_plugin.h"

namespace qv {

struct PingWatchSettings {
    std::uint32_t max_ping = 250;
    std::uint32_t warn_threshold = 200;
    std::uint32_t max_warnings = 3;

    static auto table() {
        return std::tuple(
            setting("max_ping", &PingWatchSettings::max_ping, "Highest ping (ms)",
                    "Only shown in the log; nobody is removed for his ping"),
            setting("warn_threshold", &PingWatchSettings::warn_threshold, "Ping to warn at (ms)",
                    "Without effect: nobody is warned for his ping"),
            setting("max_warnings", &PingWatchSettings::max_warnings, "Warnings",
                    "Without effect: nobody is warned for his ping"));
    }
};

// Only loads its settings: pings are not checked.
class PingWatchPlugin : public PluginWith<PingWatchSettings> {
public:
    PingWatchPlugin();
    void on_startup() override;
};

}  // namespace qv
