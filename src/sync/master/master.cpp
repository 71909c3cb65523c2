#include "sync/master/master.h"

#include <utility>

#include "base/random.h"
#include "sync/protocol/message.h"

namespace qv::sync {

ClientResponse Master::send_request_to_server(Id server_id, ClientRequest request,
                                              std::chrono::nanoseconds timeout,
                                              const std::stop_token& stop) {
    auto answer = bot_requests.ask(server_id, std::move(request), timeout, stop);
    if (answer) return *std::move(answer);
    throw NoAnswer(stop.stop_requested() ? "Client disconnected before responding"
                                         : "Request timed out waiting for client response");
}

SendResult Master::send_to_server(Id server_id, RemoteAction action) const {
    return connections.send(server_id, message::Command{{uuid4(), std::move(action)}});
}

HubResponse Master::send_action_to_hub(Id hub_id, HubAction action,
                                       std::chrono::nanoseconds timeout,
                                       const std::stop_token& stop) {
    auto result = hub_actions.ask(hub_id, std::move(action), timeout, stop);
    if (result) return *std::move(result);
    throw NoAnswer(stop.stop_requested() ? "Hub disconnected before responding"
                                         : "Hub action timed out");
}

std::string Master::enqueue_hub_action(Id hub_id, HubAction action) {
    std::string action_id = uuid4();
    HubActionLog log{hub_id, std::string(action_kind(action))};
    if (const auto* bot = std::get_if<hub_action::InstallClient>(&action)) log.slug = bot->slug;
    if (!hub_action_logs.open(action_id, std::move(log))) return {};
    hub_actions.post(hub_id, {action_id, std::move(action)});
    return action_id;
}

std::unique_ptr<Master::HubTicket> Master::track_hub_action(Id hub_id, HubAction action) {
    const std::string action_id = uuid4();
    hub_action_logs.open(action_id, {hub_id, std::string(action_kind(action))});
    return std::make_unique<HubTicket>(hub_actions, hub_id, std::move(action), action_id);
}

std::optional<HubResponse> Master::finish_hub_action(HubTicket& ticket,
                                                     std::chrono::nanoseconds fetch_timeout,
                                                     const std::stop_token& stop) {
    if (auto result = ticket.wait(fetch_timeout, stop)) return result;
    if (!ticket.withdraw()) return ticket.wait(std::chrono::days(1), stop);
    hub_action_logs.set_result({ticket.id(), false,
                                "The hub was offline or busy, so the action was not started. "
                                "Repeat it."});
    return std::nullopt;
}

}  // namespace qv::sync
