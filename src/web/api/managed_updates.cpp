#include <functional>
#include <string>

#include "base/log.h"
#include "model/fleet.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;

Json running_bot_version(const ManagedBot& bot) try {
    return {{"ok", true},
            {"response", record::to_value(bot.ask(sync::request::GetVersion{}, 10s))}};
} catch (const CommandFailure& failure) {
    return {{"ok", false}, {"status", failure.status}, {"error", failure.what()}};
}

Response relay_or_warn(const ManagedBot& bot, sync::ClientRequest request,
                       std::chrono::seconds timeout, std::string_view warning) try {
    return bot.relay(std::move(request), timeout);
} catch (const CommandFailure& failure) {
    log::warn(warning, {{"server_id", bot.id()}, {"error", failure.what()}});
    throw;
}

void save_server_setting(Storage::Id id, std::string_view column,
                         const std::function<void()>& save) try {
    save();
} catch (const StorageError& error) {
    log::error(fmt::format("Failed to update server {}", column),
               {{"error", error.what()}, {"server_id", id}});
    throw CommandFailure(500, error.what());
}

Response get_server_version(const Call& call) {
    const ManagedBot bot(call);
    const UpdateSection& settings = call.app.config.update;
    const auto report = call.master() ? call.master()->client_versions.get(bot.id()) : std::nullopt;
    return json({{"cached", reported_version(report)},
                 {"client", running_bot_version(bot)},
                 {"latest", latest_build(call, settings.channel)},
                 {"master_update_url", settings.url},
                 {"server_id", bot.id()}});
}

Response force_server_update(const Call& call) {
    const ManagedBot bot(call);
    const UpdateSection& settings = call.app.config.update;
    const auto server = find_server(call, bot.id());
    const std::string channel = server ? server->update_channel : settings.channel;

    log::info("Force-update requested for client",
              {{"server_id", bot.id()}, {"url", settings.url}, {"channel", channel}});
    return relay_or_warn(bot, sync::request::ForceUpdate{settings.url, channel}, 90s,
                         "Force-update request failed");
}

Response restart_server(const Call& call) {
    const ManagedBot bot(call);
    log::info("Restart requested for client", {{"server_id", bot.id()}});
    return relay_or_warn(bot, sync::request::Restart{}, 15s, "Restart request failed");
}

Response set_server_update_channel(const Call& call) {
    const auto id = call.id();
    const std::string channel = read_update_channel(call);

    save_server_setting(id, "update_channel",
                        [&] { call.storage().set_server_update_channel(id, channel); });
    log::info("Server update channel changed", {{"server_id", id}, {"channel", channel}});
    return command_ok(
        fmt::format("Release channel set to '{}'. Applied on next heartbeat.", channel));
}

Response set_server_update_interval(const Call& call) {
    const auto id = call.id();
    const std::int64_t seconds = read_update_interval(call);

    save_server_setting(id, "update_interval",
                        [&] { call.storage().set_server_update_interval(id, seconds); });
    log::info("Server update interval changed", {{"server_id", id}, {"interval_secs", seconds}});
    return command_ok(
        fmt::format("Update interval set to {}s. Applied on next heartbeat.", seconds));
}

Response set_server_update_enabled(const Call& call) {
    const auto id = call.id();
    const bool enabled = read_update_enabled(call);

    save_server_setting(id, "update_enabled",
                        [&] { call.storage().set_server_update_enabled(id, enabled); });
    log::info("Server auto-update toggled", {{"server_id", id}, {"enabled", enabled}});
    return command_ok(fmt::format("Auto-update {}. Applied on next heartbeat.",
                                  enabled ? "enabled" : "disabled"));
}

}  // namespace

RouteTable managed_update_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/version", AuthUser, get_server_version,
         "A bot's build and the latest published one"},
        {"POST", "/servers/:id/force-update", AdminOnly, force_server_update, "Update a bot now"},
        {"POST", "/servers/:id/restart", AdminOnly, restart_server, "Restart a bot"},
        {"PUT", "/servers/:id/update-channel", AdminOnly, set_server_update_channel,
         "Set a bot's release channel"},
        {"PUT", "/servers/:id/update-interval", AdminOnly, set_server_update_interval,
         "Set the time between a bot's update checks"},
        {"PUT", "/servers/:id/update-enabled", AdminOnly, set_server_update_enabled,
         "Turn a bot's automatic updates on or off"},
    };
    return routes;
}

}  // namespace qv::web
