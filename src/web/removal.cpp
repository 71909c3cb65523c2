#include "web/removal.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <vector>

#include "base/log.h"
#include "record/log_text.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

// The certificate in the bot's directory, as of the hub's last heartbeat.
std::optional<std::string> reported_certificate(const sync::Master& master, Storage::Id hub_id,
                                                std::string_view slug) {
    const auto bots = master.hub_clients.get(hub_id);
    if (!bots) return std::nullopt;
    const auto bot = std::ranges::find(*bots, slug, &sync::HubClientStatus::slug);
    return bot == bots->end() ? std::nullopt : bot->cert_fingerprint;
}

// The message of a failed action, without a final period. It can end in a JSON report of the steps,
// of which only the errors are kept.
std::string failure_reason(const sync::HubResponse& result) {
    std::vector<std::string> errors;
    const std::size_t start = std::min(result.message.find('{'), result.message.size());
    for (const Json& steps : Json::parse(result.message.substr(start), nullptr, false)) {
        for (const Json& step : steps) {
            if (!step.contains("ok") || step["ok"] != false || !step.contains("message")) continue;
            if (step["message"].is_string()) errors.push_back(step["message"]);
        }
    }
    const std::string reason =
        errors.empty() ? result.message : fmt::to_string(fmt::join(errors, "; "));
    return reason.substr(0, reason.find_last_not_of(". \n") + 1);
}

// It names no command: after a repeated installation or pairing, another record describes the same
// services.
constexpr std::string_view advice =
    "may still be running on its host. Before you remove anything there by hand, make sure that no "
    "other record uses it.";

std::string server_warning(const GameServer& server, std::string_view cause) {
    return fmt::format("The record of '{}' was deleted, but {}. The bot with its game server {}",
                       server.name, cause, advice);
}

RemovalWarning uninstall_through_hub(const Call& call, const GameServer& server) try {
    sync::Master& master = *call.master();
    const sync::HubResponse result = master.send_action_to_hub(
        *server.hub_id,
        sync::hub_action::UninstallClient{
            .slug = *server.slug, .remove_data = true, .cert_fingerprint = server.cert_fingerprint},
        std::chrono::seconds(60), call.request.stop);
    const log::Fields fields = {
        {"server_id", server.id}, {"hub_id", *server.hub_id}, {"resp", record::log_text(result)}};
    if (result.ok) {
        log::info("Hub uninstalled managed client", fields);
        return std::nullopt;
    }
    log::warn("Hub failed to uninstall managed client; deleting row anyway", fields);
    if (result.message.find(sync::hub_action::UninstallClient::refused) != std::string::npos) {
        return std::nullopt;
    }
    return server_warning(server, "its hub reported an error: " + failure_reason(result));
} catch (const sync::NoAnswer& error) {
    log::warn("Hub did not ack UninstallClient; deleting row anyway",
              {{"server_id", server.id}, {"hub_id", *server.hub_id}, {"error", error.what()}});
    return server_warning(server, "its hub did not confirm the removal");
}

// A bot opens its websocket only once it can start with its configuration.
std::string_view unsent_command_cause(sync::SendResult result, const GameServer& server) {
    if (result == sync::SendResult::Failed) return "its bot did not confirm the command";
    return server.status != "offline" && seen_recently(server.last_seen)
               ? "its bot still waits for a usable configuration and cannot remove itself"
               : "its bot is not connected";
}

RemovalWarning uninstall_lone_bot(const sync::Master& master, const GameServer& server) {
    const sync::SendResult sent =
        master.send_to_server(server.id, sync::remote::SelfUninstall{.remove_gameserver = true});
    if (sent == sync::SendResult::Sent) return std::nullopt;
    return server_warning(server, unsent_command_cause(sent, server));
}

// Why the hub or its bots may be left on the host.
std::optional<std::string> hub_removal_problem(const std::optional<sync::HubResponse>& result) {
    if (!result) return "the hub did not confirm its removal";
    if (!result->ok || result->message.starts_with(sync::hub_action::SelfUninstall::not_started)) {
        return "the hub reported an error: " + failure_reason(*result);
    }
    if (!result->data || !result->data->contains("failed_clients")) return std::nullopt;
    std::vector<std::string> slugs;
    for (const Json& slug : result->data->at("failed_clients")) {
        if (slug.is_string()) slugs.push_back(slug);
    }
    if (slugs.empty()) return std::nullopt;
    return fmt::format("the hub could not remove {}", fmt::join(slugs, ", "));
}

}  // namespace

std::optional<GameServer> record_in_use(const sync::Master& master, Storage::Id hub_id,
                                        std::string_view slug) {
    std::vector<GameServer> records = master.storage.list_clients_for_hub(hub_id);
    std::erase_if(records, [&](const GameServer& server) { return server.slug != slug; });
    if (records.empty()) return std::nullopt;
    // Within one second, a bot can only have gone from the older record to the newer.
    const GameServer& seen_last = *std::ranges::max_element(
        records, {}, [](const GameServer& each) { return std::pair(each.last_seen, each.id); });
    if (records.size() == 1 || seen_recently(seen_last.last_seen)) return seen_last;
    if (const auto reported = reported_certificate(master, hub_id, slug)) {
        const auto match = std::ranges::find(records, reported, &GameServer::cert_fingerprint);
        if (match != records.end()) return *match;
    }
    // The certificate may have been replaced since; the hub checks that before it uninstalls.
    return seen_last.last_seen ? std::optional(seen_last) : std::nullopt;
}

RemovalWarning uninstall_server(const Call& call, const GameServer& server) {
    const auto permit =
        server.hub_id ? hub_wait_permit(call, *server.hub_id) : bot_wait_permit(call, server.id);
    if (!server.hub_id || !server.slug) return uninstall_lone_bot(*call.master(), server);
    const auto used = record_in_use(*call.master(), *server.hub_id, *server.slug);
    if (!used) return unknown_use_warning(server);
    if (used->id != server.id) return std::nullopt;
    return uninstall_through_hub(call, server);
}

std::string unknown_use_warning(const GameServer& server) {
    return server_warning(server,
                          "nothing was uninstalled, because it is not known which of its hub's "
                          "records the installed bot uses");
}

RemovalWarning hub_removal_warning(const Hub& hub, const std::optional<sync::HubResponse>& result) {
    const auto problem = hub_removal_problem(result);
    if (!problem) return std::nullopt;
    return fmt::format(
        "The record of the hub '{}' was deleted, but {}. The hub with its bots and game servers {}",
        hub.name, *problem, advice);
}

Response removal_response(const RemovalWarning& warning) {
    return warning ? json({{"warning", *warning}}) : no_content();
}

}  // namespace qv::web
