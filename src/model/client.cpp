#include "model/client.h"

#include <arpa/inet.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/text.h"
#include "model/level.h"

namespace qv {

Team team_from_game(std::string_view text) {
    struct Side {
        Team team;
        std::array<std::string_view, 4> spellings;
    };
    static constexpr Side sides[] = {
        {Team::Free, {"0", "FREE", "Free", "free"}},
        {Team::Red, {"1", "RED", "Red", "red"}},
        {Team::Blue, {"2", "BLUE", "Blue", "blue"}},
        {Team::Spectator, {"3", "SPECTATOR", "Spectator", "spectator"}},
    };
    const std::string_view wanted = trim(text);
    for (const Side& side : sides) {
        if (std::ranges::find(side.spellings, wanted) != side.spellings.end()) return side.team;
    }
    return Team::Unknown;
}

std::optional<std::int64_t> slot_number(std::string_view cid) {
    if (cid.size() > 3 || !std::ranges::all_of(cid, is_ascii_digit)) return std::nullopt;
    return parse_number<std::int64_t>(cid);
}

std::optional<std::string> ip_address(std::string_view text) {
    if (text.find('\0') != std::string_view::npos) return std::nullopt;
    const std::string terminated(text);
    for (const int family : {AF_INET, AF_INET6}) {
        unsigned char address[sizeof(in6_addr)];
        char usual[INET6_ADDRSTRLEN];
        if (inet_pton(family, terminated.c_str(), address) == 1) {
            return inet_ntop(family, address, usual, sizeof usual);
        }
    }
    return std::nullopt;
}

Client::Client(std::string player_guid, std::string player_name)
    : guid(std::move(player_guid)), name(std::move(player_name)) {}

std::uint32_t Client::level() const {
    return std::max(level_of_bits(group_bits), level_of_bits(fleet_bits));
}

std::uint32_t Client::shown_level() const {
    return mask_level.value_or(level());
}

const std::string& Client::display_name() const {
    return current_name && !current_name->empty() ? *current_name : name;
}

const Json* Client::get_var(std::string_view plugin, std::string_view variable) const {
    const auto plugin_vars = vars.find(plugin);
    if (plugin_vars == vars.end()) return nullptr;
    const auto value = plugin_vars->second.find(variable);
    return value == plugin_vars->second.end() ? nullptr : &value->second;
}

void Client::set_var(std::string_view plugin, std::string_view variable, Json value) {
    vars[std::string(plugin)].insert_or_assign(std::string(variable), std::move(value));
}

}  // namespace qv
