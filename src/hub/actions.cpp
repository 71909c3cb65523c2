#include "hub/actions.h"

#include <functional>

#include "base/build_id.h"
#include "base/error.h"
#include "base/log.h"
#include "host/validation.h"
#include "hub/install_actions.h"
#include "record/json.h"
#include "update/install.h"
#include "update/self_uninstall.h"

namespace qv::hub {
namespace {

using namespace sync::hub_action;

// A failed action carries no data, so its step report goes into the message.
ActionResult step_report(bool ok, std::string message, Json data) {
    data["all_ok"] = ok;
    if (!ok) throw Error("{}: {}", message, record::to_json(data));
    return {std::move(message), std::move(data)};
}

ActionResult control_client(const std::string& slug, std::string_view verb, std::string_view done,
                            const ActionContext& context) {
    const std::string unit = context.clients.unit_name(slug);
    host::systemctl(verb, unit);
    return {fmt::format("{} {}", done, unit)};
}

ActionResult run(const StartClient& action, const ActionContext& context) {
    return control_client(action.slug, "start", "Started", context);
}

ActionResult run(const StopClient& action, const ActionContext& context) {
    return control_client(action.slug, "stop", "Stopped", context);
}

ActionResult run(const RestartClient& action, const ActionContext& context) {
    return control_client(action.slug, "restart", "Restarted", context);
}

ActionResult run(const GetClientLogs& action, const ActionContext& context) {
    const std::string unit = context.clients.unit_name(action.slug);
    return {fmt::format("{} log lines for {}", action.tail_lines, unit),
            Json{{"logs", host::journal_tail(unit, action.tail_lines)}}};
}

// Bots run the hub's executable and are updated with it.
ActionResult run(const UpdateClient& action, const ActionContext&) {
    host::validate_slug(action.slug);
    return {fmt::format("Update for client {} queued (stub)", action.slug)};
}

// Another bot that may use the game server, such as the same one installed again under a new name.
std::optional<std::string> other_bot_of_game(const std::string& slug,
                                             const ActionContext& context) {
    const auto directory = context.games.install_path(slug);
    const auto service_directory = context.games.service(slug).working_dir.value_or(directory);
    for (const std::string& other : context.clients.list_installed_slugs()) {
        if (other != slug && (context.clients.names_file_in(other, directory) ||
                              context.clients.names_file_in(other, service_directory))) {
            return other;
        }
    }
    return std::nullopt;
}

ActionResult run(const UninstallClient& action, const ActionContext& context) {
    const std::string& slug = action.slug;
    host::validate_slug(slug);
    const auto installed = context.clients.cert_fingerprint(slug);
    if (action.cert_fingerprint && installed && installed != action.cert_fingerprint) {
        throw Error("The bot '{}' {}, so nothing was removed", slug, UninstallClient::refused);
    }
    context.report_progress(1, "uninstall_client",
                            fmt::format("Disabling and removing client '{}'", slug), 20);
    const Steps client_steps = context.clients.uninstall(slug, action.remove_data);
    context.report_progress(2, "remove_game_server",
                            fmt::format("Removing UrT game server files for '{}'", slug), 70);
    const auto other = other_bot_of_game(slug, context);
    const Steps game_steps = other ? Steps() : context.games.remove(slug);

    const bool ok = all_ok(client_steps) && all_ok(game_steps);
    const std::string done =
        other
            ? fmt::format("uninstalled; its game server was kept, because '{}' may use it", *other)
        : action.remove_data ? "fully uninstalled (unit + drop-in + data + game server)"
                             : "uninstalled (unit + drop-in + game server); its database was kept";
    const std::string message = fmt::format(
        "Client '{}' {}", slug, ok ? done : "uninstall completed with errors — see steps");
    context.report_progress(3, "done", message, 100);
    return step_report(ok, message,
                       {{"slug", slug},
                        {"client_steps", record::to_value(client_steps)},
                        {"game_server_steps", record::to_value(game_steps)}});
}

ActionResult run(const RemoveGameServer& action, const ActionContext& context) {
    const Steps steps = context.games.remove(action.slug);
    const bool ok = all_ok(steps);
    return step_report(
        ok, fmt::format("Game server {} {}", action.slug, ok ? "removed" : "removal had errors"),
        {{"slug", action.slug}, {"steps", record::to_value(steps)}});
}

ActionResult run(const ReconfigureGameServer& action, const ActionContext& context) {
    const Steps steps =
        context.games.reconfigure(action.slug, {action.port, action.net_ip, action.extra_args});
    const bool ok = all_ok(steps);
    if (ok) {
        record_game_server(action.slug, action.port, /*is_service=*/true, context.clients,
                           context.games);
    }
    return step_report(ok,
                       fmt::format("Game server {} {}", action.slug,
                                   ok ? "reconfigured" : "reconfigure had errors"),
                       {{"slug", action.slug},
                        {"port", action.port},
                        {"net_ip", action.net_ip},
                        {"rcon_ip", context.games.rcon_ip(action.slug, action.net_ip)},
                        {"extra_args", action.extra_args},
                        {"steps", record::to_value(steps)}});
}

ActionResult run(const SuggestPort& action, const ActionContext& context) {
    const std::uint16_t requested = action.requested;
    const auto port = context.games.ports().pick(requested);
    const Json data = {{"requested", requested}, {"suggested", or_null(port)}};
    if (port == requested) return {fmt::format("UDP port {} is available", requested), data};
    if (port) return {fmt::format("UDP port {} is in use; suggesting {}", requested, *port), data};
    return {fmt::format("No free UDP port near {} or in {}..={}", requested, host::first_game_port,
                        host::last_game_port),
            data};
}

ActionResult run(const GetHubVersion&, const ActionContext&) {
    return {"Hub version", Json{{"version", version()}, {"build_hash", build_hash()}}};
}

ActionResult run(const Restart&, const ActionContext&) {
    return {.message = "Hub will restart momentarily", .ends_process = true};
}

ActionResult run(const ForceUpdate& action, const ActionContext& context) {
    const std::string current(build_hash());
    std::optional<update::UpdateAvailable> offered;
    try {
        if (context.update_job.running()) throw Error("An update is already in progress");
        offered = update::check_for_update(action.update_url.value_or(context.update_settings.url),
                                           action.channel.value_or("beta"), current, context.stop);
    } catch (const Error& error) {
        return {fmt::format("Hub update check failed: {}", error.what()),
                Json{{"response_type", "Error"}, {"message", error.what()}}};
    }
    if (!offered) {
        return {fmt::format("Hub already up to date ({})", current),
                Json{{"response_type", "AlreadyUpToDate"}, {"current_build", current}}};
    }

    const auto& [manifest, target] = *offered;
    // The restart waits for the hub's critical section, so the master gets this result first.
    context.update_job.start(
        "force-update", std::bind_front(update::install_and_restart, target, "Hub force-update"));
    return {fmt::format("Hub update triggered: {} -> {}", current, manifest.build_hash),
            Json{{"response_type", "UpdateTriggered"},
                 {"current_build", current},
                 {"target_build", manifest.build_hash},
                 {"target_version", manifest.version},
                 {"download_size", target.size}}};
}

ActionResult run(const SelfUninstall& action, const ActionContext& context) {
    const std::string update_url = action.update_url.value_or(context.update_settings.url);
    try {
        update::self_uninstall::check(update_url, /*all=*/true, action.remove_gameserver);
    } catch (const Error& error) {
        throw Error("{}. {}", SelfUninstall::refused, error.what());
    }

    std::vector<std::string> removed;
    std::vector<std::string> failed;
    for (const std::string& slug : context.clients.list_directory_slugs()) {
        const bool client_ok = all_ok(context.clients.uninstall(slug, /*remove_data=*/true));
        const bool game_ok = !action.remove_gameserver || all_ok(context.games.remove(slug));
        (client_ok && game_ok ? removed : failed).push_back(slug);
    }

    std::string message;
    try {
        // The script begins by stopping the hub, which posts this result before it exits.
        const std::string started =
            update::self_uninstall::trigger(update_url, /*all=*/true, action.remove_gameserver);
        message = fmt::format(
            "Hub self-uninstall dispatched. Removed {} sub-client(s){}. {}", removed.size(),
            failed.empty() ? "" : fmt::format(", {} failed", failed.size()), started);
    } catch (const Error& error) {
        message = fmt::format("{}: {}", SelfUninstall::not_started, error.what());
    }
    return {.message = message,
            .data = Json{{"response_type", "SelfUninstallDispatched"},
                         {"removed_clients", removed},
                         {"failed_clients", failed}},
            .ends_process = true};
}

}  // namespace

void ActionContext::report_progress(std::uint32_t seq, std::string_view step, std::string message,
                                    std::uint8_t percent) const {
    const sync::HubProgressEvent event{action_id,          seq,     std::string(step),
                                       std::move(message), percent, now()};
    try {
        master.post("hub/progress", record::to_json(event), stop);
    } catch (const net::HttpError& error) {
        log::debug("Failed to post progress event",
                   {{"action_id", action_id}, {"error", error.what()}});
    }
}

ActionResult execute(const sync::HubAction& action, const ActionContext& context) {
    return std::visit([&](const auto& kind) { return run(kind, context); }, action);
}

}  // namespace qv::hub
