#include <algorithm>
#include <optional>
#include <vector>

#include "base/text.h"
#include "core/chat_lines.h"
#include "rcon/changes.h"
#include "rcon/variables.h"
#include "web/cvar_access.h"
#include "web/game_change.h"
#include "web/route.h"
#include "web/wait_limiter.h"

namespace qv::web {
namespace {

void check_cvar_name(std::string_view name) {
    if (!valid_cvar_name(name)) throw Failure(400, "Invalid cvar name");
}

std::string checked_cvar_value(const Json& body) {
    auto value = text_at(body, "value");
    if (!value) throw Failure(400, "Missing 'value' field");
    if (!valid_cvar_value(*value)) throw Failure(400, "Invalid cvar value");
    return *std::move(value);
}

Response server_status(const Call& call) {
    if (call.app.bot_context == nullptr) return json({{"error", "Not available in master mode"}});
    const BotContext& bot = call.bot();
    const Game game = bot.game.get();
    return json({{"follows_log", game.follows_log},
                 {"game_name", game.game_name},
                 {"game_type", or_null(game.game_type)},
                 {"hostname", or_null(game.hostname)},
                 {"map_name", or_null(game.map_name)},
                 {"map_time_start", rfc3339(game.map_start_time)},
                 {"max_clients", or_null(game.max_clients)},
                 {"player_count", bot.clients.count()},
                 {"round_time_start", rfc3339(game.round_start_time)}});
}

Response rcon_command(const Call& call) {
    const auto command = text_at(call.body<Json>(), "command");
    if (!command) throw Failure(400, "Missing 'command' field");

    call.audit("rcon", "RCON: " + without_secrets(*command));
    return json({{"response", call.bot().console(*command)}});
}

Response server_say(const Call& call) {
    const std::string message = text_at(call.body<Json>(), "message").value_or("");

    // The game truncates long lines, so the message is split.
    std::vector<std::string> lines = chat_lines(message);
    if (lines.empty()) lines.emplace_back();
    for (const std::string& line : lines) call.bot().say(line);
    return ok();
}

Response get_cvar(const Call& call) {
    const std::string name = call.path.text("name");
    check_cvar_name(name);
    require_cvar_access(call, name);
    if (is_console_command(name)) throw Failure(400, "Invalid cvar name");

    const auto permit = rcon_wait_permit(call);
    const std::string reply = call.bot().get_cvar(name);
    return json({{"name", name}, {"raw", reply}, {"value", parse_cvar_response(reply)}});
}

Response set_cvar(const Call& call) {
    const std::string name = call.path.text("name");
    const Json body = call.body<Json>();
    check_cvar_name(name);
    const std::string value = checked_cvar_value(body);
    const BotContext& bot = call.bot();

    const std::string detail =
        fmt::format("set {} \"{}\"", name, holds_secret(name) ? hidden : value);
    run_audited_change(call, "set_cvar", detail,
                       [&] { rcon::set_variable(bot.rcon, name, value); });
    return json({{"name", name}, {"ok", true}, {"value", value}});
}

}  // namespace

RouteTable game_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/server/status", AuthUser, server_status, "Map, game type and player count"},
        {"POST", "/server/rcon", AdminOnly, rcon_command, "Run a console command"},
        {"POST", "/server/say", AdminOnly, server_say, "Send a chat line to everyone"},
        {"GET", "/server/cvar/:name", AuthUser, get_cvar, "Read a server variable"},
        {"PUT", "/server/cvar/:name", AdminOnly, set_cvar, "Set a server variable"},
    };
    return routes;
}

}  // namespace qv::web
