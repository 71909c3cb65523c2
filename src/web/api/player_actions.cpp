#include <algorithm>
#include <mutex>

#include "core/chat_lines.h"
#include "model/group.h"
#include "model/level.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

constexpr std::uint32_t default_mute_seconds = 600;

struct PlayerActionBody {
    std::optional<std::string> reason;
    std::optional<std::uint32_t> duration;  // minutes for a ban, seconds for a mute
    std::optional<std::string> guid;        // whom to kick or ban, see BotContext::find_player()

    QV_RECORD(PlayerActionBody,
              QV_FIELD(reason),
              QV_FIELD(duration),
              QV_FIELD(guid).defaulted());
};

// Player groups have a body of the same name, and error texts show it.
namespace player {
struct UpdateGroupBody {
    std::uint64_t group_id = 0;

    QV_RECORD(UpdateGroupBody,
              QV_FIELD(group_id));
};
}  // namespace player

// The slot without leading zeros, as the player table has it.
std::string checked_slot(std::string_view cid) {
    const auto slot = slot_number(cid);
    if (!slot) throw Failure(400, "Invalid client id");
    return std::to_string(*slot);
}

Response kick_player(const Call& call) {
    const std::string cid = call.path.text("cid");
    const auto body = call.body<PlayerActionBody>();
    const std::string slot = checked_slot(cid);
    const std::string reason = body.reason.value_or("Kicked by admin");

    const BotContext bot = call.bot().confirming();
    const Client target = or_404(bot.find_player(slot, body.guid), "Player not found");
    if (const auto problem = kick_problem(bot.kick(target, reason))) {
        throw Failure(500, "Kick failed: {}", *problem);
    }
    call.audit("kick", "Kicked player cid={} reason={}", target.cid.value_or(slot), reason);
    return ok();
}

Response ban_player(const Call& call) {
    const std::string cid = call.path.text("cid");
    const auto body = call.body<PlayerActionBody>();
    const std::string slot = checked_slot(cid);
    const std::string reason = body.reason.value_or("Banned by admin");

    const BotContext bot = call.bot().confirming();
    const Client target = or_404(bot.find_player(slot, body.guid), "Player not found");
    const BanResult result =
        body.duration ? bot.temp_ban(target, reason, *body.duration) : bot.ban(target, reason);
    if (!result.stored) {
        if (const auto problem = kick_problem(result.kick)) {
            throw Failure(500, "The ban could not be stored, and the kick failed: {}", *problem);
        }
        call.audit("kick", "Kicked player cid={} reason={}", target.cid.value_or(slot), reason);
        throw Failure(500,
                      "The ban could not be stored: the player was only kicked and can come back");
    }

    // A stored ban is in force even if the kick got no reply.
    call.audit("ban", "Banned player cid={} duration={} reason={}", target.cid.value_or(slot),
               body.duration ? fmt::format("Some({})", *body.duration) : "None", reason);
    if (result.kick == Delivery::unanswered) {
        throw Failure(500, "The ban is stored, but the kick failed: {}",
                      *kick_problem(result.kick));
    }
    return json({{"kicked", result.kick == Delivery::answered}, {"status", "ok"}});
}

Response message_player(const Call& call) {
    const std::string cid = call.path.text("cid");
    const std::string text = text_at(call.body<Json>(), "message").value_or("");
    const std::string slot = checked_slot(cid);

    // The game truncates long lines.
    const Client player = call.bot().player_in_slot(slot);
    for (const std::string& line : chat_lines(text)) call.bot().message(player, line);
    return ok();
}

Response mute_player(const Call& call) {
    const std::string cid = call.path.text("cid");
    const auto body = call.body<PlayerActionBody>();
    const std::string slot = checked_slot(cid);
    const std::uint32_t seconds = body.duration.value_or(default_mute_seconds);

    const BotContext& bot = call.bot();
    if (bot.mute(bot.player_in_slot(slot), seconds) == Delivery::cancelled) {
        throw Failure(500, "Mute failed: {}", player_left);
    }
    call.audit("mute", "Muted player cid={} duration={}s reason={}", slot, seconds,
               body.reason.value_or("Muted by admin"));
    return ok();
}

Response unmute_player(const Call& call) {
    const std::string slot = checked_slot(call.path.text("cid"));

    const BotContext& bot = call.bot();
    if (bot.unmute(bot.player_in_slot(slot)) == Delivery::cancelled) {
        throw Failure(500, "Unmute failed: {}", player_left);
    }
    call.audit("unmute", "Unmuted player cid={}", slot);
    return ok();
}

Response update_player_group(const Call& call) {
    const Storage::Id id = call.id();
    const auto group_id = static_cast<Storage::Id>(call.body<player::UpdateGroupBody>().group_id);
    const Group group =
        or_404(or_empty(call, [&](Storage& store) { return store.get_group(group_id); }),
               "Group not found");
    const Client player = or_404(
        or_empty(call, [&](Storage& store) { return store.get_client(id); }), "Player not found");
    // Two requests at the same time must not demote the last two Super Admins.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    // A fleet's bots refuse !iamgod.
    if (call.app.bot_context != nullptr && group.level < level::owner &&
        player.level() >= level::owner &&
        call.storage().get_client_count_by_level(level::owner) <= 1) {
        throw Failure(409,
                      "This is the last Super Admin. Make another player one first: without any, "
                      "whoever types !iamgod becomes one.");
    }

    // Level 0 is stored as bit 0.
    const std::uint64_t bits = std::max<std::uint64_t>(bits_of_level(group.level), 1);
    call.storage().set_client_group_bits(id, bits);
    if (call.app.bot_context != nullptr) call.bot().clients.set_group_bits(id, bits);
    call.audit("change_group", "Changed player id={} to group '{}' (level={})", id, group.name,
               group.level);
    return json({{"group_bits", bits}, {"group_name", group.name}, {"status", "ok"}});
}

}  // namespace

RouteTable player_action_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/players/:cid/kick", AdminOnly, kick_player, "Kick the player in a slot"},
        {"POST", "/players/:cid/ban", AdminOnly, ban_player, "Ban a player, optionally for a time"},
        {"POST", "/players/:cid/message", AdminOnly, message_player, "Send a private message"},
        {"POST", "/players/:cid/mute", AdminOnly, mute_player, "Mute a player for a time"},
        {"POST", "/players/:cid/unmute", AdminOnly, unmute_player, "Unmute a player"},
        {"PUT", "/players/:id/group", AdminOnly, update_player_group,
         "Set a stored player's group"},
    };
    return routes;
}

}  // namespace qv::web
