#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/background_tasks.h"
#include "host/environment.h"
#include "hub/client_manager.h"
#include "hub/game_server_manager.h"
#include "record/value.h"
#include "sync/client/master_http.h"
#include "sync/protocol/hub_action.h"

namespace qv::hub {

// What one action works with.
struct ActionContext {
    const sync::MasterHttp& master;
    const ClientManager& clients;
    const GameServerManager& games;
    const host::Environment& environment;
    BackgroundTasks& update_job;
    UpdateSection update_settings;
    std::int64_t hub_id = 0;
    std::string action_id;
    std::stop_token stop;

    // Tells the master about a step of the action. A failure to do so is only logged.
    void report_progress(std::uint32_t seq, std::string_view step, std::string message,
                         std::uint8_t percent) const;
};

struct ActionResult {
    std::string message;
    std::optional<Json> data = {};
    bool ends_process = false;  // once the master has the result
};

// Carries out the action. Throws Error with the message for the operator; nothing is undone.
ActionResult execute(const sync::HubAction& action, const ActionContext& context);

}  // namespace qv::hub
