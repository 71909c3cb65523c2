#include "plugins/mapconfig/apply_config.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <exception>
#include <mutex>
#include <string_view>

#include "base/log.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/thread.h"
#include "model/maps.h"
#include "rcon/variables.h"

namespace qv::mapconfig {
namespace {

// The game type to set; empty when the current one can stay.
std::string target_gametype(const MapConfig& config, const std::optional<std::string>& running,
                            const std::string& replaced) {
    if (config.source == "auto") return replaced;  // nobody has chosen one for this map
    const auto is_running = [&](std::string_view supported) {
        return running && !trim(supported).empty() && trim(supported) == trim(*running);
    };
    if (std::ranges::any_of(split(config.supported_gametypes, ','), is_running)) return "";
    const std::string default_type =
        trim(config.supported_gametypes).empty() ? "" : config.default_gametype.value_or("");
    const std::string& chosen = default_type.empty() ? config.gametype : default_type;
    return chosen.empty() ? replaced : chosen;
}

// Empty if the server does not answer. The map's default game type is then set.
std::string read_gametype(const BotContext& bot) {
    try {
        return bot.get_cvar("g_gametype");
    } catch (const std::exception&) {
        return "";
    }
}

// The game type that the command sets, if any. It may be one of the map's custom commands.
std::optional<std::string> gametype_set_by(std::string_view command) {
    static const Pattern assignment(R"re((?i)^(?:set[asu]?\s+)?g_gametype\s+"?(\w+))re");
    const auto match = assignment.match(command);
    return match ? std::optional(std::string((*match)[1])) : std::nullopt;
}

// Returns whether the server acknowledged the command.
bool send(const BotContext& bot, const std::string& map, const std::string& command) {
    const std::string shown = without_secrets(command);
    try {
        const Delivery delivery = bot.waiting().execute(command);
        log::info("Executed map config command", {{"map", map}, {"cmd", shown}});
        return delivery == Delivery::answered;
    } catch (const std::exception& error) {
        log::info("Failed to execute map config command",
                  {{"map", map}, {"cmd", shown}, {"error", error.what()}});
        return false;
    }
}

}  // namespace

std::vector<std::string> build_commands(const MapConfig& config,
                                        const std::optional<std::string>& running_gametype,
                                        const std::string& replaced_gametype) {
    std::vector<std::string> commands;
    const auto set_text = [&](std::string_view variable, const std::string& value) {
        if (!value.empty()) commands.push_back(fmt::format("{} {}", variable, value));
    };
    const auto set = [&](std::string_view variable, std::optional<std::int32_t> value) {
        if (value) commands.push_back(fmt::format("{} {}", variable, *value));
    };
    set_text("g_gametype", target_gametype(config, running_gametype, replaced_gametype));
    set("capturelimit", config.capturelimit);
    set("timelimit", config.timelimit);
    set("fraglimit", config.fraglimit);
    set_text("g_gear", config.g_gear);
    set("g_gravity", config.g_gravity);
    set("g_friendlyfire", config.g_friendlyfire);
    set("g_teamdamage", config.g_teamdamage);
    set("g_suddendeath", config.g_suddendeath);
    set("g_followstrict", config.g_followstrict);
    set("g_waverespawns", config.g_waverespawns);
    set("g_bombdefusetime", config.g_bombdefusetime);
    set("g_bombexplodetime", config.g_bombexplodetime);
    set("g_swaproles", config.g_swaproles);
    set("g_maxrounds", config.g_maxrounds);
    set("g_matchmode", config.g_matchmode);
    set("g_respawndelay", config.g_respawndelay);
    if (config.bot > 0) set("bot_minplayers", config.bot);
    for (const std::string_view line : lines(config.custom_commands)) {
        if (!trim(line).empty()) commands.emplace_back(trim(line));
    }
    return commands;
}

ApplyResult apply_config(const BotContext& bot, const MapConfig& config,
                         const std::stop_token& stop, bool is_map_start) {
    // A map can start during "Apply now", whose game type must not pass for another admin's.
    static std::mutex mutex;
    std::unique_lock lock(mutex, std::defer_lock);
    while (!lock.try_lock() && sleep_for(std::chrono::milliseconds(50), stop)) continue;
    if (!lock) return {};
    static const Pattern latched(R"re(latched: "(\w+))re");
    int repetitions = 5;  // a server that hangs for a moment ignores what arrives meanwhile
    const auto may_repeat = [&] { return repetitions-- > 0 && !stop.stop_requested(); };
    std::string reply = read_gametype(bot);
    while (reply.empty() && may_repeat()) reply = read_gametype(bot);
    const std::optional<std::string> running = read_cvar_value(reply);
    const auto match = latched.match(reply);
    const auto next = match ? std::optional(std::string((*match)[1])) : running;
    const std::string replaced = bot.game.change([&](Game& game) {
        if (next && (next != game.last_game_type || game.usual_game_type.empty()))  // by others
            game.usual_game_type = game.last_game_type = *next;
        return is_map_start && next && next != game.usual_game_type ? game.usual_game_type : "";
    });
    const auto commands = build_commands(config, next, replaced);
    log::info("Applying per-map configuration",
              {{"map", config.map_name}, {"commands", commands.size()}});
    if (!config.startmessage.empty()) bot.queued(Priority::normal).say(config.startmessage);
    ApplyResult result{.accepted = commands.empty()};
    for (const std::string& command : commands) {
        if (stop.stop_requested()) break;
        const bool is_custom = config.custom_commands.find(command) != std::string::npos;
        bool is_accepted = send(bot, config.map_name, command);
        while (!is_accepted && !is_custom && may_repeat()) {
            is_accepted = send(bot, config.map_name, command);
        }
        if (!is_accepted) continue;
        result.accepted = true;
        if (const auto gametype = gametype_set_by(command)) {
            result.changes_gametype = running && *gametype != trim(*running);
            bot.game.change([&](Game& game) { game.last_game_type = *gametype; });
        }
    }
    return result;
}

}  // namespace qv::mapconfig
