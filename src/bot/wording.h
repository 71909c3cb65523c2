#pragma once

#include <string_view>

namespace qv {

// The log messages that differ between standalone and client mode.
struct BotWording {
    std::string_view handler_started;
    std::string_view poller_started;
    std::string_view following;
    std::string_view server_info_failed;  // empty: not logged
};

inline constexpr BotWording standalone_wording{
    "Event handler started",
    "Background RCON poller started (status every 5s, dumpuser every 15s, serverinfo every 30s)",
    "Log tailer active — processing new lines", ""};

inline constexpr BotWording fleet_wording{
    "Event handler started (client mode)", "Background RCON poller started", "Log tailer active",
    "Startup sync: serverinfo RCON query failed — heartbeat will report empty map/max_clients "
    "until poller tick"};

}  // namespace qv
