#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/time.h"
#include "sync/protocol/hub_action.h"

namespace qv::sync {

struct HubActionLog {
    std::int64_t hub_id = 0;
    std::string action_kind;
    Time created_at = now();
    std::vector<HubProgressEvent> events = {};  // the first 100, in order of arrival
    std::optional<HubResponse> result = {};
    Time expires_at = now() + std::chrono::days(1);
    std::string slug = {};  // of a bot that is being installed
};

// The label of an action in logs and in the web API, such as "install_client".
std::string_view action_kind(const HubAction& action);

// Progress and results of the hub actions that run in the background, by action id. A log expires
// 10 minutes after its result, or a day after it was opened. Thread-safe.
class HubActionLogs {
public:
    // False, without a new log, while the hub installs another bot under the same slug.
    bool open(const std::string& action_id, HubActionLog log);

    // nullopt for an unknown or purged action.
    std::optional<HubActionLog> find(const std::string& action_id) const;
    std::optional<std::int64_t> hub_of(const std::string& action_id) const;

    // False when the action has no log. A later result replaces an earlier one.
    bool add_progress(const HubProgressEvent& event);
    bool set_result(const HubResponse& result);

    // Removes the logs that have expired at that time.
    void purge(Time at);

private:
    mutable std::mutex mutex_;
    std::unordered_map<std::string, HubActionLog> logs_;
};

}  // namespace qv::sync
