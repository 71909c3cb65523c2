#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "base/text.h"
#include "core/chat_lines.h"
#include "rcon/variables.h"
#include "web/route.h"

namespace qv::web {
namespace {

void check_name(std::string_view name) {
    if (name.empty() || name.size() > 64 || !std::ranges::all_of(name, is_name_letter)) {
        throw Failure(400, "Invalid cvar name");
    }
}

// The game server is asked for a variable by its bare name, and a command of that name would be
// carried out: "quit" is one. Only names that no command has are open to everyone.
bool names_a_variable_only(std::string_view name) {
    constexpr auto prefixes = std::to_array<std::string_view>({"g_", "sv_", "auth_", "bot_"});
    constexpr auto others =
        std::to_array<std::string_view>({"capturelimit", "dedicated", "fraglimit", "gamename",
                                         "mapname", "protocol", "timelimit", "version"});
    const std::string small = lower(name);
    return std::ranges::find(others, small) != others.end() ||
           std::ranges::any_of(prefixes, [&](auto prefix) { return small.starts_with(prefix); });
}

std::string checked_value(const Json& body) {
    auto value = text_at(body, "value");
    if (!value) throw Failure(400, "Missing 'value' field");
    const bool fits = std::ranges::none_of(
        *value, [](unsigned char letter) { return letter == '"' || letter < 0x20; });
    if (!fits) throw Failure(400, "Invalid cvar value");
    return *std::move(value);
}

Response server_status(const Call& call) {
    if (call.app.bot_context == nullptr) return json({{"error", "Not available in master mode"}});
    const BotContext& bot = call.bot();
    const Game game = bot.game.get();
    return json({{"game_name", game.game_name},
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

    // The game cuts off what is too long for it.
    std::vector<std::string> lines = chat_lines(message);
    if (lines.empty()) lines.emplace_back();
    for (const std::string& line : lines) call.bot().say(line);
    return ok();
}

Response get_cvar(const Call& call) {
    const std::string name = call.path.text("name");
    check_name(name);
    if (!call.is_admin() && (holds_secret(name) || !names_a_variable_only(name))) {
        throw Failure(403, "Admin access required");
    }
    if (is_console_command(name)) throw Failure(400, "Invalid cvar name");

    const std::string reply = call.bot().get_cvar(name);
    return json({{"name", name}, {"raw", reply}, {"value", parse_cvar_response(reply)}});
}

Response set_cvar(const Call& call) {
    const std::string name = call.path.text("name");
    const Json body = call.body<Json>();
    check_name(name);
    const std::string value = checked_value(body);
    const BotContext& bot = call.bot();

    const auto command = [&](std::string_view shown) {
        return fmt::format("set {} \"{}\"", name, shown);
    };
    call.audit("set_cvar", command(holds_secret(name) ? hidden : value));
    bot.set_cvar(name, value);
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
