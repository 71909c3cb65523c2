#include "gamefiles/server_cfg.h"

#include <algorithm>

#include "base/text.h"

namespace qv::gamefiles {
namespace {

// What follows "set " or "seta "; nullopt for any other line.
std::optional<std::string_view> set_arguments(std::string_view line) {
    for (const std::string_view command : {"set ", "seta "}) {
        if (line.starts_with(command)) return trim(line.substr(command.size()));
    }
    return std::nullopt;
}

std::string_view unquote(std::string_view value) {
    while (value.starts_with('"')) value.remove_prefix(1);
    while (value.ends_with('"')) value.remove_suffix(1);
    return value;
}

}  // namespace

std::optional<std::string> ServerCfg::value(std::string_view name) const {
    const auto last = std::find_if(settings.rbegin(), settings.rend(),
                                   [&](const auto& setting) { return setting.key == name; });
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
    return repair_utf8((cfg_path.parent_path() / log).string());
}

ServerCfg parse_server_cfg(std::string_view text) {
    ServerCfg cfg;
    for (const std::string_view raw_line : lines(text)) {
        const std::string_view line = trim(raw_line);
        if (line.empty() || line.starts_with("//")) continue;
        const auto arguments = set_arguments(line);
        if (!arguments) {
            cfg.commands.emplace_back(line);
        } else if (const auto parts = words(*arguments); parts.size() > 1) {
            const std::string_view value = unquote(trim(arguments->substr(parts[0].size())));
            cfg.settings.push_back({std::string(parts[0]), std::string(value)});
        }
    }
    return cfg;
}

}  // namespace qv::gamefiles
