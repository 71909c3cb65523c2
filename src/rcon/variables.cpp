#include "rcon/variables.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"

namespace qv {

bool is_cvar_name_character(char c) {
    return is_ascii_alphanumeric(c) || c == '_';
}

bool valid_cvar_name(std::string_view name) {
    return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, is_cvar_name_character);
}

bool valid_cvar_value(std::string_view value) {
    return std::ranges::none_of(value, [](unsigned char c) { return c == '"' || c < 0x20; });
}

bool is_usable_password(std::string_view password) {
    return std::ranges::none_of(password,
                                [](unsigned char c) { return c <= ' ' || c == '%' || c > 127; });
}

bool is_console_command(std::string_view name) {
    static constexpr std::string_view commands[] = {
        "quit",        "exit",       "killserver",      "restart",        "map_restart",
        "cyclemap",    "reload",     "shuffleteams",    "swapteams",      "pause",
        "veto",        "kickall",    "kickbots",        "disconnect",     "reconnect",
        "net_restart", "fs_restart", "vid_restart",     "snd_restart",    "crash",
        "error",       "freeze",     "startserverdemo", "stopserverdemo", "stoprecord",
        "clear",       "flushbans",  "heartbeat",       "cvar_restart",   "game_restart",
    };
    return std::ranges::any_of(commands, [&](std::string_view command) {
        return equal_ignoring_ascii_case(name, command);
    });
}

bool holds_secret(std::string_view name) {
    return contains_ignoring_case(name, "password") ||
           equal_ignoring_ascii_case(name, "g_refpass") ||
           equal_ignoring_ascii_case(name, "auth_owners");
}

std::string without_secrets(std::string_view command) {
    for (std::size_t start = 0; start < command.size(); ++start) {
        std::size_t end = start;
        while (end < command.size() && is_cvar_name_character(command[end])) ++end;
        if (holds_secret(command.substr(start, end - start)) &&
            !trim(command.substr(end)).empty()) {
            return fmt::format("{} {}", command.substr(0, end), hidden);
        }
        start = end;
    }
    return std::string(command);
}

std::optional<std::string> read_cvar_value(std::string_view reply) {
    constexpr std::string_view marker = "is:\"";
    const auto start = reply.find(marker);
    if (start == std::string_view::npos) return std::nullopt;
    std::string_view value = reply.substr(start + marker.size());
    const auto end = value.find('"');
    if (end == std::string_view::npos) return std::nullopt;
    value = value.substr(0, end);
    if (value.ends_with("^7")) value.remove_suffix(2);
    return std::string(value);
}

std::string parse_cvar_response(std::string_view reply) {
    reply = trim(reply);
    while (reply.starts_with('\0')) reply.remove_prefix(1);
    while (reply.ends_with('\0')) reply.remove_suffix(1);
    return read_cvar_value(reply).value_or(std::string(reply));
}

}  // namespace qv
