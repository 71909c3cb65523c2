#include "gamefiles/config_checks.h"

#include <fmt/format.h>

#include <array>
#include <utility>

namespace qv::gamefiles {
namespace {

using sync::ConfigCheck;

constexpr ExpectedValue log_sync{
    .key = "g_logsync",
    .value = "1",
    .status = "error",
    .ok = "Log sync is enabled (writes flushed immediately).",
    .wrong = R"(g_logsync is "{}" but must be "1" for real-time log reading.)",
    .missing = R"(g_logsync is not set. Must be "1" for real-time log reading.)"};

constexpr ExpectedValue log_roll{
    .key = "g_logroll",
    .value = "0",
    .status = "warning",
    .ok = "Log roll is disabled (recommended).",
    .wrong = R"(g_logroll is "{}". Recommend "0" to prevent log rotation issues.)",
    .missing = ""};

constexpr ExpectedValue strict_auth{
    .key = "sv_strictAuth",
    .value = "1",
    .status = "warning",
    .ok = "Strict auth is enabled. Player auth names will be tracked.",
    .wrong = R"(sv_strictAuth is "{}". Recommend "1" for player auth tracking.)",
    .missing = R"(sv_strictAuth not set. Recommend "1" for player auth tracking.)"};

ConfigCheck finding(std::string_view key, std::string_view status, std::string_view message,
                    std::optional<std::string_view> fix_value = std::nullopt) {
    ConfigCheck check;
    check.key = key;
    check.status = status;
    check.message = message;
    if (fix_value) {
        check.fix_key = key;
        check.fix_value = *fix_value;
    }
    return check;
}

std::string_view game_type_name(std::string_view value) {
    constexpr auto names = std::to_array<std::string_view>(
        {"Free For All", "Last Man Standing", "Unknown", "Team Death Match", "Team Survivor",
         "Follow the Leader", "Capture and Hold", "Capture the Flag", "Bomb Mode", "Jump Mode",
         "Freeze Tag", "Gun Game"});
    for (std::size_t number = 0; number < names.size(); ++number) {
        if (value == std::to_string(number)) return names[number];
    }
    return "Unknown";
}

ConfigCheck check_rcon_password(const ServerCfg& cfg) {
    if (!cfg.rcon_password().empty()) return finding("rconPassword", "ok", "RCON password is set.");
    return finding("rconPassword", "error",
                   "No RCON password set. The bot requires RCON to manage the server.");
}

}  // namespace

ConfigCheck check_value(const ServerCfg& cfg, const ExpectedValue& expected) {
    const auto value = cfg.value(expected.key);
    if (value ? *value == expected.value : expected.missing.empty()) {
        return finding(expected.key, "ok", expected.ok);
    }
    const std::string message =
        value ? fmt::format(fmt::runtime(expected.wrong), *value) : std::string(expected.missing);
    return finding(expected.key, expected.status, message, expected.value);
}

ConfigCheck check_g_log(const ServerCfg& cfg) {
    const std::string log = cfg.value("g_log").value_or("");
    if (!log.empty()) return finding("g_log", "ok", fmt::format("Game log enabled: \"{}\"", log));
    return finding("g_log", "error",
                   "g_log is not set. The bot requires game logging to be enabled.", "games.log");
}

ConfigCheck check_g_logroll(const ServerCfg& cfg) {
    return check_value(cfg, log_roll);
}

std::optional<ConfigCheck> check_g_gametype(const ServerCfg& cfg) {
    const auto value = cfg.value("g_gametype");
    if (!value) return std::nullopt;
    return finding("g_gametype", "info",
                   fmt::format("Game type: {} ({})", game_type_name(*value), *value));
}

std::vector<ConfigCheck> run_config_checks(const ServerCfg& cfg) {
    std::vector checks{check_g_log(cfg), check_value(cfg, log_sync), check_g_logroll(cfg),
                       check_value(cfg, strict_auth), check_rcon_password(cfg)};
    if (auto game_type = check_g_gametype(cfg)) checks.push_back(*std::move(game_type));
    return checks;
}

}  // namespace qv::gamefiles
