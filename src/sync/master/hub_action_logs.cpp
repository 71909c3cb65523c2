#include "sync/master/hub_action_logs.h"

#include <algorithm>
#include <array>
#include <utility>

namespace qv::sync {

std::string_view action_kind(const HubAction& action) {
    // In the order of HubAction's alternatives.
    static constexpr auto labels = std::to_array<std::string_view>(
        {"install_client", "uninstall_client", "start_client", "stop_client", "restart_client",
         "install_game_server", "remove_game_server", "reconfigure_game_server", "update_client",
         "get_client_logs", "get_hub_version", "suggest_port", "restart_hub", "force_update",
         "self_uninstall"});
    static_assert(labels.size() == std::variant_size_v<HubAction::variant>);
    return labels[action.index()];
}

bool HubActionLogs::open(const std::string& action_id, HubActionLog log) {
    std::lock_guard lock(mutex_);
    const auto conflicts = [&](const auto& entry) {
        const HubActionLog& other = entry.second;
        return other.hub_id == log.hub_id && other.slug == log.slug && !other.result;
    };
    if (!log.slug.empty() && std::ranges::any_of(logs_, conflicts)) return false;
    logs_.insert_or_assign(action_id, std::move(log));
    return true;
}

std::optional<HubActionLog> HubActionLogs::find(const std::string& action_id) const {
    std::lock_guard lock(mutex_);
    const auto log = logs_.find(action_id);
    return log == logs_.end() ? std::nullopt : std::optional(log->second);
}

std::optional<std::int64_t> HubActionLogs::hub_of(const std::string& action_id) const {
    std::lock_guard lock(mutex_);
    const auto log = logs_.find(action_id);
    return log == logs_.end() ? std::nullopt : std::optional(log->second.hub_id);
}

bool HubActionLogs::add_progress(const HubProgressEvent& event) {
    std::lock_guard lock(mutex_);
    const auto log = logs_.find(event.action_id);
    if (log == logs_.end()) return false;
    constexpr std::size_t max_events = 100;
    if (log->second.events.size() < max_events) log->second.events.push_back(event);
    return true;
}

bool HubActionLogs::set_result(const HubResponse& result) {
    std::lock_guard lock(mutex_);
    const auto log = logs_.find(result.action_id);
    if (log == logs_.end()) return false;
    log->second.result = result;
    log->second.expires_at = now() + std::chrono::minutes(10);
    return true;
}

void HubActionLogs::purge(Time at) {
    std::lock_guard lock(mutex_);
    std::erase_if(logs_, [&](const auto& entry) { return entry.second.expires_at <= at; });
}

}  // namespace qv::sync
