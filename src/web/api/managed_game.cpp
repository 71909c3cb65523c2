#include <optional>
#include <string>

#include "base/log.h"
#include "rcon/variables.h"
#include "web/cvar_access.h"
#include "web/fleet.h"
#include "web/route.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;

struct SetCvarBody {
    std::string value;

    QV_RECORD(SetCvarBody,
              QV_FIELD(value));
};

struct KickRequest {
    std::string cid;
    std::optional<std::string> reason;
    std::optional<std::string> guid;

    QV_RECORD(KickRequest,
              QV_FIELD(cid),
              QV_FIELD(reason).defaulted(),
              QV_FIELD(guid).defaulted());
};

struct BanRequest {
    std::string cid;
    std::optional<std::string> reason;
    std::optional<std::int64_t> duration_minutes;
    std::optional<std::string> guid;

    QV_RECORD(BanRequest,
              QV_FIELD(cid),
              QV_FIELD(reason).defaulted(),
              QV_FIELD(duration_minutes).defaulted(),
              QV_FIELD(guid).defaulted());
};

Response server_live_status(const Call& call) {
    return ManagedBot(call).relay(sync::request::GetLiveStatus{}, 10s);
}

Response server_players(const Call& call) {
    return ManagedBot(call).relay(sync::request::GetPlayers{}, 10s);
}

Response server_player_mute(const Call& call) {
    return ManagedBot(call).relay(sync::request::MutePlayer{call.path.text("cid")}, 10s);
}

Response server_player_unmute(const Call& call) {
    return ManagedBot(call).relay(sync::request::UnmutePlayer{call.path.text("cid")}, 10s);
}

Response server_get_cvar(const Call& call) {
    const ManagedBot bot(call);
    const std::string name = call.path.text("name");
    require_cvar_access(call, name);
    return bot.relay(sync::request::GetCvar{name}, 5s);
}

Response server_set_cvar(const Call& call) {
    const ManagedBot bot(call);
    const std::string name = call.path.text("name");
    return bot.relay(sync::request::SetCvar{name, call.body<SetCvarBody>().value}, 5s);
}

Response server_change_map(const Call& call) {
    return ManagedBot(call).relay(call.body<sync::request::ChangeMap>(), 15s);
}

Response server_rcon(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<sync::remote::Rcon>();

    log::info("Remote RCON command",
              {{"server_id", bot.id()}, {"command", without_secrets(body.command)}});
    bot.send(body);
    return command_ok("Command sent");
}

Response server_kick(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<KickRequest>();

    log::info("Remote kick", {{"server_id", bot.id()}, {"cid", body.cid}});
    bot.send(sync::remote::Kick{body.cid, body.reason.value_or(""), body.guid});
    return command_ok("Kick sent");
}

Response server_ban(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<BanRequest>();
    const std::string reason = body.reason.value_or("");

    log::info("Remote ban", {{"server_id", bot.id()}, {"cid", body.cid}});
    if (body.duration_minutes) {
        bot.send(sync::remote::TempBan{body.cid, reason, *body.duration_minutes, body.guid});
    } else {
        bot.send(sync::remote::Ban{body.cid, reason, body.guid});
    }
    return command_ok("Ban sent");
}

Response managed_server_say(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<sync::remote::Say>();

    log::info("Remote say", {{"server_id", bot.id()}});
    bot.send(body);
    return command_ok("Message sent");
}

Response server_message(const Call& call) {
    const ManagedBot bot(call);
    const auto body = call.body<sync::remote::Message>();

    log::info("Remote message", {{"server_id", bot.id()}, {"cid", body.cid}});
    bot.send(body);
    return command_ok("Message sent");
}

}  // namespace

RouteTable managed_game_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/live", AuthUser, server_live_status, "Map, game type and players"},
        {"GET", "/servers/:id/players", AuthUser, server_players, "The connected players"},
        {"POST", "/servers/:id/players/:cid/mute", AdminOnly, server_player_mute, "Mute a player"},
        {"POST", "/servers/:id/players/:cid/unmute", AdminOnly, server_player_unmute,
         "Unmute a player"},
        {"GET", "/servers/:id/cvar/:name", AuthUser, server_get_cvar, "Read a server variable"},
        {"PUT", "/servers/:id/cvar/:name", AdminOnly, server_set_cvar, "Set a server variable"},
        {"POST", "/servers/:id/map", AdminOnly, server_change_map, "Change the map"},
        {"POST", "/servers/:id/rcon", AdminOnly, server_rcon, "Send a console command"},
        {"POST", "/servers/:id/kick", AdminOnly, server_kick, "Kick a player"},
        {"POST", "/servers/:id/ban", AdminOnly, server_ban, "Ban a player, optionally for a time"},
        {"POST", "/servers/:id/say", AdminOnly, managed_server_say, "Send a chat line to everyone"},
        {"POST", "/servers/:id/message", AdminOnly, server_message, "Send a private message"},
    };
    return routes;
}

}  // namespace qv::web
