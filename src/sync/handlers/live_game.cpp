#include "base/error_prefix.h"
#include "core/bot_context.h"
#include "model/maps.h"
#include "rcon/changes.h"
#include "rcon/variables.h"
#include "sync/handlers/handlers.h"

namespace qv::sync {
namespace {

std::vector<LivePlayer> snapshot_players(const BotContext& bot) {
    std::vector<LivePlayer> players;
    for (const Client& client : bot.clients.get_all()) {
        players.push_back({.cid = client.cid.value_or(""),
                           .name = client.display_name(),
                           .guid = client.guid,
                           .ip = client.ip,
                           .team = std::string(record::word(client.team)),
                           .score = client.score,
                           .ping = static_cast<std::int32_t>(client.ping),
                           .db_id = client.id,
                           .level = client.level()});
    }
    return players;
}

std::optional<std::string> unless_empty(const std::optional<std::string>& text) {
    return text == "" ? std::nullopt : text;
}

}  // namespace

response::LiveStatus handle(const request::GetLiveStatus&, HandlerContext& context) {
    const BotContext& bot = context.require_bot("GetLiveStatus");
    const Game game = bot.game.get();
    std::vector<LivePlayer> players = snapshot_players(bot);
    return {.map = unless_empty(game.map_name),
            .game_type = unless_empty(game.game_type),
            .hostname = unless_empty(game.hostname),
            .player_count = static_cast<std::uint32_t>(players.size()),
            .max_clients = game.max_clients.value_or(0),
            .players = std::move(players),
            .extra = {{"follows_log", game.follows_log}}};
}

response::Players handle(const request::GetPlayers&, HandlerContext& context) {
    return {snapshot_players(context.require_bot("GetPlayers"))};
}

response::Ok handle(const request::ChangeMap& request, HandlerContext& context) {
    const BotContext& bot = context.require_bot("ChangeMap");
    if (!is_map_name(request.map)) throw Error("Invalid map name: {}", request.map);
    with_error_prefix("RCON map change failed", [&] { rcon::change_map(bot.rcon, request.map); });
    return {"Map changed to " + request.map};
}

response::Ok handle(const request::MutePlayer& request, HandlerContext& context) {
    const BotContext& bot = context.require_bot("MutePlayer");
    if (!slot_number(request.cid)) throw Error("Invalid client id");
    with_error_prefix("RCON mute failed", [&] {
        const Client player = bot.player_in_slot(request.cid);
        if (bot.execute_on(player, "mute " + request.cid) == Delivery::cancelled) {
            throw Error("{}", player_left);
        }
    });
    return {"Muted " + request.cid};
}

// The game's `mute` command is a toggle.
response::Ok handle(const request::UnmutePlayer& request, HandlerContext& context) {
    return handle(request::MutePlayer{request.cid}, context);
}

response::Ok handle(const request::GetCvar& request, HandlerContext& context) {
    const BotContext& bot = context.require_bot("GetCvar");
    if (!valid_cvar_name(request.name) || is_console_command(request.name)) {
        throw Error("Invalid cvar name: {}", request.name);
    }
    const RconReply reply =
        with_error_prefix("RCON read failed", [&] { return bot.rcon.query(request.name); });
    if (!reply.answered) throw Error("RCON read failed: no reply from the game server");
    return {"Read cvar " + request.name, Json{{"name", request.name},
                                              {"raw", reply.text},
                                              {"value", parse_cvar_response(reply.text)}}};
}

response::Ok handle(const request::SetCvar& request, HandlerContext& context) {
    const std::string& name = request.name;
    const std::string& value = request.value;
    const BotContext& bot = context.require_bot("SetCvar");
    if (!valid_cvar_name(name)) throw Error("Invalid cvar name: {}", name);
    if (!valid_cvar_value(value)) throw Error("Invalid cvar value");
    with_error_prefix("RCON set failed", [&] { rcon::set_variable(bot.rcon, name, value); });
    return {fmt::format("Set {} = {}", name, value), Json{{"name", name}, {"value", value}}};
}

}  // namespace qv::sync
