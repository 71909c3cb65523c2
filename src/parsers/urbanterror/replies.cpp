#include "parsers/urbanterror/replies.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/pattern.h"
#include "base/text.h"
#include "parsers/urbanterror/log_line.h"

namespace qv {

namespace {

constexpr std::size_t max_status_name = 31;  // "status" cuts off the rest

struct Entry {
    std::string_view key;
    std::string_view value;
};

// Splits "sv_maxclients      16" into key and value. Nothing when there is no value.
std::optional<Entry> read_entry(std::string_view line) {
    line = trim(line);
    const std::size_t end = line.find_first_of(" \t");
    if (end == std::string_view::npos) return std::nullopt;
    return Entry{line.substr(0, end), trim(line.substr(end))};
}

// The game ignores the case of a key.
bool is_name_key(std::string_view key) {
    return equal_ignoring_ascii_case(key, "name");
}

bool has_name_key(std::string_view line) {
    const std::vector<std::string_view> parts = words(line);
    return !parts.empty() && is_name_key(parts.front());
}

std::string without_blanks(std::string text) {
    std::erase(text, ' ');
    return text;
}

PlayerInfo read_player_info(std::string_view cid, const UserInfo& pairs) {
    struct Field {
        std::string_view key;
        std::string PlayerInfo::* member;
        bool first_counts;
    };
    // "n" and "t" are left out: in a player's own userinfo they can only be forged.
    static constexpr Field fields[] = {
        {"name", &PlayerInfo::name, true},      {"cl_guid", &PlayerInfo::guid, true},
        {"ip", &PlayerInfo::address, true},     {"authl", &PlayerInfo::authl, true},
        {"team", &PlayerInfo::team, false},     {"gear", &PlayerInfo::gear, false},
        {"cg_rgb", &PlayerInfo::cg_rgb, false},
    };
    PlayerInfo player{.cid = std::string(cid)};
    std::set<std::string_view> seen;
    for (const auto& [key, value] : pairs) {
        const Field* field =
            std::ranges::find(fields, is_name_key(key) ? "name" : key, &Field::key);
        if (field == std::end(fields)) continue;
        if (seen.insert(field->key).second || !field->first_counts) player.*field->member = value;
    }
    player.name = without_blanks(std::move(player.name));
    player.ip = player.address.substr(0, player.address.find(':'));
    return player;
}

// Whether a "dumpuser" for the player would crash the game server.
bool is_oversized(const UserInfo& pairs) {
    return std::ranges::any_of(pairs, [](const auto& pair) {
        return std::max(pair.first.size(), pair.second.size()) > max_userinfo_text;
    });
}

}  // namespace

std::string StatusPlayer::ip() const {
    return address.substr(0, address.find(':'));
}

std::string StatusPlayer::player_name() const {
    // The server appends a colour code.
    return without_blanks(name.ends_with("^7") ? name.substr(0, name.size() - 2) : name);
}

bool is_same_player(const StatusPlayer& row, const Client& player) {
    if (row.address == player.address) return true;
    const std::string name = row.player_name();
    const bool has_name =
        row.name.size() < max_status_name ? player.name == name : player.name.starts_with(name);
    return has_name && ip_address(row.ip()) == player.ip;
}

bool has_status_header(std::string_view reply) {
    static const Pattern header(R"(^\s*num\s+score\s+ping\s+name\s)");
    return std::ranges::any_of(lines(reply),
                               [](std::string_view line) { return header.found_in(line); });
}

std::vector<StatusPlayer> read_status(std::string_view reply) {
    // slot, score, ping, name, last message, address, port of the client, rate
    static const Pattern row(
        R"(^\s*(\d+)\s+(-?\d+)\s+(\d+|CNCT)\s+(.*?)\s+\d+\s+(\S+)\s+\d+\s+\d+$)");
    std::vector<StatusPlayer> players;
    for (const std::string_view line : lines(reply)) {
        if (const auto match = row.match(line); match && slot_number((*match)[1])) {
            const Pattern::Match& group = *match;
            players.push_back({.slot = std::string(group[1]),
                               .score = parse_number<std::int32_t>(group[2]).value_or(0),
                               .ping = parse_number<std::uint32_t>(group[3]).value_or(0),
                               .name = std::string(trim(group[4])),
                               .address = std::string(group[5])});
        }
    }
    return players;
}

PlayerInfo read_player_info(std::string_view cid, std::string_view reply) {
    UserInfo pairs;
    for (const std::string_view line : lines(reply)) {
        if (const auto entry = read_entry(line)) pairs.emplace_back(entry->key, entry->value);
    }
    PlayerInfo player = read_player_info(cid, pairs);
    player.is_name_ambiguous = std::ranges::count_if(lines(reply), has_name_key) > 1;
    if (player.is_name_ambiguous) player.name.clear();
    return player;
}

UserInfo read_userinfo(const Event& event) {
    if (!event.text()) return {};
    try {
        return Json::parse(*event.text()).get<UserInfo>();
    } catch (const Json::exception&) {
        return {};
    }
}

PlayerInfo read_player_info(const Event& userinfo) {
    const UserInfo pairs = read_userinfo(userinfo);
    PlayerInfo player = read_player_info(std::to_string(userinfo.client_id.value_or(-1)), pairs);
    // The next line follows a truncated one without a line feed, so the GUID can be too long, too.
    const bool lacks_guid = userinfo.origin.is_truncated && player.guid.size() != full_guid_length;
    if (lacks_guid) player.guid.clear();
    player.is_invalid = lacks_guid || is_oversized(pairs);
    return player;
}

std::vector<PlayerTeam> read_player_teams(std::string_view reply) {
    constexpr std::string_view label = "TEAM:";
    std::vector<PlayerTeam> teams;
    for (const std::string_view full_line : lines(reply)) {
        const std::string_view line = trim(full_line);
        const std::string_view slot = line.substr(0, line.find(':'));
        const std::size_t at = line.rfind(label);  // the name may contain the label too
        if (!slot_number(slot) || at == std::string_view::npos) continue;
        const std::vector<std::string_view> rest = words(line.substr(at + label.size()));
        teams.push_back(
            {std::string(slot), rest.empty() ? Team::Unknown : team_from_game(rest[0])});
    }
    return teams;
}

std::map<std::string, std::string> read_server_info(std::string_view reply) {
    std::map<std::string, std::string> variables;
    for (const std::string_view line : lines(reply)) {
        const std::optional<Entry> entry = read_entry(line);
        if (!entry || trim(line).starts_with("Server info")) continue;
        variables.insert_or_assign(std::string(entry->key), std::string(entry->value));
    }
    return variables;
}

std::vector<std::string> read_map_names(std::string_view reply) {
    constexpr std::string_view ending = ".bsp";
    std::vector<std::string> maps;
    for (const std::string_view line : lines(reply)) {
        std::string_view name = trim(line);
        if (!name.ends_with(ending)) continue;
        name.remove_prefix(name.rfind('/') + 1);  // npos + 1 is 0
        while (name.ends_with(ending)) name.remove_suffix(ending.size());
        if (!name.empty()) maps.emplace_back(name);
    }
    return maps;
}

}  // namespace qv
