#include "plugins/poweradminurt/match_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/ascii.h"
#include "base/text.h"
#include "model/level.h"
#include "model/maps.h"
#include "plugins/commands/call.h"
#include "plugins/support/votes.h"
#include "rcon/changes.h"

namespace qv::commands {
namespace {

constexpr auto vote_duration = std::chrono::seconds(30);
constexpr std::uint32_t mute_all_seconds = 3600;  // seconds; a limit in case nobody unmutes

// Applies a vote. Its text comes from a player, so only known commands are accepted.
void apply_vote(Call& call, const CommandState::Vote& vote) {
    const auto typed = words(vote.command);
    const std::string name = typed.empty() ? "" : vote_type(typed[0]);
    std::string argument(typed.size() == 2 ? typed[1] : "");
    std::erase(argument, '"');
    constexpr std::string_view plain[] = {"cyclemap", "reload", "restart", "shuffleteams",
                                          "swapteams"};
    if (typed.size() == 1 && std::ranges::find(plain, name) != std::end(plain)) {
        call.bot.execute(name);
    } else if (name == "map" && is_map_name(argument)) {
        rcon::change_map(call.bot.rcon, argument);
    } else if (name == "nextmap" && is_map_name(argument)) {
        call.bot.set_cvar("g_nextmap", argument);
    } else if (name == "kick" && slot_number(argument)) {
        const auto named = std::ranges::find(vote.players, argument, &Client::cid);
        std::optional<Client> player;
        if (named != vote.players.end()) {
            // The player may have reconnected.
            player = named->guid.empty() ? *named : call.bot.find_player(argument, named->guid);
        }
        if (!player || !player->cid || !call.bot.clients.slots()->still_holds(*player)) {
            throw RequestError("^7That player has left");
        }
        call.check_may_act_on(*player);
        if (call.bot.kick(*player, "Voted off") != Delivery::cancelled) {
            call.store(PenaltyType::Kick, *player, "Voted off");
        }
    } else {
        throw RequestError("^7The vote is cancelled: ^3{} ^7cannot be forced", vote.command);
    }
}

}  // namespace

std::string nuke(Call& call) {
    const Client player = call.one_target();
    call.bot.execute_on(player, fmt::format("nuke {}", *player.cid));
    return fmt::format("^7Nuked ^3{}", player.display_name());
}

std::string slap(Call& call) {
    const Client player = call.one_target();
    call.bot.execute_on(player, fmt::format("slap {}", *player.cid));
    return fmt::format("^7Slapped ^3{}", player.display_name());
}

std::string veto(Call& call) {
    call.state.vote.reset();
    call.bot.execute("veto");
    return "^7Vote cancelled";
}

std::string forcevote(Call& call) {
    const std::string decision = lower(call.word());
    if (decision == "no") return veto(call);
    if (decision != "yes") call.throw_usage();
    const std::optional<CommandState::Vote> vote = std::exchange(call.state.vote, std::nullopt);
    if (!vote || std::chrono::steady_clock::now() - vote->called > vote_duration) {
        throw RequestError("^7No vote is running");
    }
    call.bot.execute("veto");
    apply_vote(call, *vote);
    return fmt::format("^7Passed: ^3{}", vote->command);
}

std::string ident(Call& call) {
    const Client player = call.one_player();
    return fmt::format("^3{}^7: stored auth {}, current auth {}, IP {}", player.display_name(),
                       player.auth.empty() ? "none" : player.auth, player.authl.value_or("none"),
                       player.ip.value_or("unknown"));
}

std::string gear(Call& call) {
    std::string_view letters = call.rest();
    if (lower(letters) == "none") letters = "0";
    if (letters != "0" && !std::ranges::all_of(letters, is_ascii_letter)) call.throw_usage();
    call.bot.execute(fmt::format("g_gear {}", letters));
    return fmt::format("^7Forbidden gear set to ^2{}", letters);
}

std::string muteall(Call& call) {
    const bool mute = !call.state.everyone_is_muted;
    for (const Client& player : call.bot.clients.get_all()) {
        if (player.level() >= level::moderator) continue;
        if (mute) {
            call.bot.mute(player, mute_all_seconds);
        } else {
            call.bot.unmute(player);
        }
    }
    call.state.everyone_is_muted = mute;
    return mute ? "^7Everyone below moderator is muted" : "^7Everyone is unmuted";
}

}  // namespace qv::commands
