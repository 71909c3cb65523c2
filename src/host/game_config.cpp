#include "host/game_config.h"

#include <cerrno>
#include <cstdio>
#include <map>

#include "base/directory.h"
#include "base/error_prefix.h"
#include "base/file.h"
#include "base/text.h"
#include "host/install_layout.h"
#include "host/public_address.h"
#include "host/server_cfg_template.h"
#include "rcon/variables.h"

namespace qv::host {
namespace {

using Placeholders = std::map<std::string_view, std::string>;

struct GameMode {
    int gametype;
    std::string_view names;
};

constexpr GameMode game_modes[] = {
    {0, "0 FFA DM DEATHMATCH"},  {1, "1 LMS LASTMANSTANDING"}, {3, "3 TDM TEAMDEATHMATCH"},
    {4, "4 TS TEAMSURVIVOR"},    {5, "5 FTL FOLLOWTHELEADER"}, {6, "6 CAH CAPTUREANDHOLD"},
    {7, "7 CTF CAPTURETHEFLAG"}, {8, "8 BOMB BOMBMODE"},       {9, "9 JUMP JUMPMODE"},
    {10, "10 FREEZE FREEZETAG"}, {11, "11 GUNGAME GG"},
};

bool contains_cfg_breaking_chars(std::string_view text) {
    return text.find_first_of("\n\r\"") != std::string_view::npos;
}

bool is_usable_value(std::string_view text) {
    return !text.empty() && !contains_cfg_breaking_chars(text);
}

std::optional<std::string> find_problem(const sync::GameServerWizardParams& params) {
    if (params.rcon_password.empty()) return "rcon_password must not be empty";
    if (contains_cfg_breaking_chars(params.rcon_password)) {
        return "rcon_password contains characters that would break cvar quoting (newline, quote)";
    }
    if (!is_usable_password(params.rcon_password)) {
        return "rcon_password contains characters that the game server cannot receive (blank, '%', "
               "non-ASCII)";
    }
    if (contains_cfg_breaking_chars(params.hostname)) {
        return "hostname contains characters that would break cvar quoting";
    }
    if (params.max_clients < 2 || params.max_clients > 64) {
        return fmt::format("max_clients must be between 2 and 64, got {}", params.max_clients);
    }
    if (!game_mode_to_gametype(params.game_mode)) {
        return fmt::format(
            "unknown game_mode '{}' — expected one of "
            "FFA/TDM/TS/FTL/CAH/CTF/BOMB/JUMP/FREEZE/LMS/GUNGAME",
            params.game_mode);
    }
    return std::nullopt;
}

std::string auth_owners_line(std::string_view clan_group_ids) {
    if (!is_usable_value(clan_group_ids)) return "// set auth_owners <clan group ID>  (optional)";
    return fmt::format("set auth_owners                \"{}\"", clan_group_ids);
}

std::string net_ip_line(std::string_view address) {
    if (!is_usable_value(address)) {
        return "// set net_ip                  \"0.0.0.0\"  // bind to all interfaces";
    }
    return fmt::format("set net_ip                   \"{}\"", address);
}

// One pass, so that a value is never searched for placeholders: a host name could otherwise pull in
// the RCON password. A line break in a value would start a new console command.
std::string fill_template(std::string_view text, const Placeholders& values) {
    std::string result;
    for (std::size_t start = 0; (start = text.find("{{")) != std::string_view::npos;) {
        const std::string_view placeholder = text.substr(start, text.find("}}", start) + 2 - start);
        const auto value = values.find(placeholder);
        result += text.substr(0, start);
        result += value == values.end() ? std::string(placeholder) : one_line(value->second);
        text.remove_prefix(start + placeholder.size());
    }
    return result += text;
}

}  // namespace

std::optional<int> game_mode_to_gametype(std::string_view game_mode) {
    for (const GameMode& mode : game_modes) {
        for (const std::string_view name : words(mode.names)) {
            if (equal_ignoring_ascii_case(name, trim(game_mode))) return mode.gametype;
        }
    }
    return std::nullopt;
}

void validate_game_settings(const sync::GameServerWizardParams& params) {
    if (const auto problem = find_problem(params)) {
        throw Error("Config validation failed: {}", *problem);
    }
}

std::string generate_server_cfg(const sync::GameServerWizardParams& params,
                                std::string_view server_name) {
    validate_game_settings(params);
    return fill_template(
        server_cfg_template,
        {{"{{SV_HOSTNAME}}", params.hostname},
         {"{{SERVER_NAME}}", replace_all(server_name, "\"", "'")},
         {"{{PORT}}", std::to_string(params.port)},
         {"{{MAX_CLIENTS}}", std::to_string(params.max_clients)},
         {"{{RCON_PASSWORD}}", params.rcon_password},
         {"{{G_GAMETYPE}}", std::to_string(game_mode_to_gametype(params.game_mode).value())},
         {"{{AUTH_OWNERS_LINE}}", auth_owners_line(params.admin_password.value_or(""))},
         {"{{NET_IP_LINE}}", net_ip_line(net_ip_for(params.public_ip))}});
}

std::optional<std::filesystem::path> write_game_config(const std::filesystem::path& install_dir,
                                                       std::string_view server_cfg) {
    const auto directory = game_data_dir(install_dir);
    const auto cfg = server_cfg_path(install_dir);
    const auto old_cfg = old_server_cfg_path(install_dir);
    const bool had_cfg = std::filesystem::is_regular_file(cfg);
    const auto mapcycle = directory / "mapcycle.txt";
    with_error_prefix("Writing server.cfg failed", [&] {
        with_error_prefix(directory.native(), [&] { create_directory_tree(directory); });
        with_error_prefix(cfg.native(), [&] {
            if (had_cfg && std::rename(cfg.c_str(), old_cfg.c_str()) != 0) {
                throw Error(system_error_text(errno));
            }
            replace_private_file(cfg, server_cfg);
        });
        if (!path_exists(mapcycle)) {
            with_error_prefix(mapcycle.native(), [&] { replace_file(mapcycle, default_mapcycle); });
        }
        create_game_log(install_dir);
    });
    return had_cfg ? std::optional(old_cfg) : std::nullopt;
}

}  // namespace qv::host
