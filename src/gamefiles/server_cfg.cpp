#include "gamefiles/server_cfg.h"

#include <algorithm>

#include "base/file.h"
#include "base/text.h"

namespace qv::gamefiles {
namespace {

bool is_set_command(std::string_view word) {
    static constexpr std::string_view commands[] = {"set", "seta", "sets", "setu"};
    return std::ranges::any_of(commands, [&](std::string_view command) {
        return equal_ignoring_ascii_case(word, command);
    });
}

// Removes the text in double quotes from the start of `rest` and returns it. Without a closing
// quote it runs to the end.
std::string_view take_quoted(std::string_view& rest) {
    const std::string_view text = rest.substr(1, rest.find('"', 1) - 1);
    rest = trim(rest.substr(std::min(text.size() + 2, rest.size())));
    return text;
}

std::string_view before_comment(std::string_view text) {
    return trim(text.substr(0, text.find("//")));
}

// Removes the first word from the trimmed `rest` and returns it; empty at a comment or the end.
std::string_view take_word(std::string_view& rest) {
    if (rest.starts_with('"')) return take_quoted(rest);
    const auto unquoted = words(before_comment(rest.substr(0, rest.find('"'))));
    if (unquoted.empty()) return {};
    rest = trim(rest.substr(unquoted.front().size()));
    return unquoted.front();
}

std::optional<std::string_view> read_value(std::string_view rest) {
    if (rest.starts_with('"')) return take_quoted(rest);
    const std::string_view value = before_comment(rest);
    return value.empty() ? std::nullopt : std::optional(value);
}

}  // namespace

std::optional<std::string> ServerCfg::value(std::string_view name) const {
    const auto last = std::find_if(settings.rbegin(), settings.rend(), [&](const auto& setting) {
        return equal_ignoring_ascii_case(setting.key, name);
    });
    if (last == settings.rend()) return std::nullopt;
    return last->value;
}

std::string ServerCfg::rcon_password() const {
    return value("rconPassword").value_or(value("sv_rconPassword").value_or(""));
}

std::optional<std::uint16_t> ServerCfg::net_port() const {
    return parse_number<std::uint16_t>(value("net_port").value_or(""));
}

std::optional<std::string> ServerCfg::game_log(const std::filesystem::path& cfg_path) const {
    const std::string log = value("g_log").value_or("");
    if (log.empty()) return std::nullopt;
    const std::filesystem::path path = cfg_path.parent_path() / log;
    const std::filesystem::path in_home = expand_home("~/.q3a/q3ut4") / log;
    std::error_code ignored;
    const bool is_in_home = !exists(path, ignored) && exists(in_home, ignored);
    return repair_utf8((is_in_home ? in_home : path).string());
}

ServerCfg parse_server_cfg(std::string_view text) {
    ServerCfg cfg;
    for (const std::string_view raw_line : lines(text)) {
        const std::string_view line = trim(raw_line);
        if (line.empty() || line.starts_with("//")) continue;
        std::string_view rest = line;
        const std::string_view name = is_set_command(take_word(rest)) ? take_word(rest) : "";
        if (name.empty()) {
            cfg.commands.emplace_back(line);
        } else if (const auto value = read_value(rest)) {
            cfg.settings.push_back({std::string(name), std::string(*value)});
        }
    }
    return cfg;
}

}  // namespace qv::gamefiles
