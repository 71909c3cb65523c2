#include "parsers/urbanterror/log_line.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "base/error.h"
#include "base/log.h"
#include "base/text.h"
#include "core/typed_passwords.h"

namespace qv {

namespace {

using Groups = Pattern::Match;

constexpr std::string_view hit_locations[] = {
    "UNKNOWN",         "HEAD",           "HELMET",          "TORSO",     "VEST",
    "LEFT_ARM",        "RIGHT_ARM",      "GROIN",           "BUTT",      "LEFT_UPPER_LEG",
    "RIGHT_UPPER_LEG", "LEFT_LOWER_LEG", "RIGHT_LOWER_LEG", "LEFT_FOOT", "RIGHT_FOOT",
};

std::int64_t slot(std::string_view digits) {
    return parse_number<std::int64_t>(digits).value_or(0);
}

EventData no_data(const Groups&) {
    return Empty{};
}

EventData last_group(const Groups& groups) {
    return Text{std::string(groups.back())};
}

EventData kill(const Groups& groups) {
    const std::string weapon(groups.back());
    return Kill{weapon, 100, weapon, "none"};
}

EventData hit(const Groups& groups) {
    // The last number is the weapon's, not the damage: the game logs none.
    float damage = 0;
    std::from_chars(groups[4].data(), groups[4].data() + groups[4].size(), damage);
    const std::size_t location = parse_number<std::uint32_t>(groups[3]).value_or(0);
    return Kill{"", damage, "MOD_HIT",
                std::string(hit_locations[location < std::size(hit_locations) ? location : 0])};
}

// The game writes at most 1,023 bytes. No unmodified client causes so long a line.
constexpr std::size_t min_truncated_line = 900;

// Events reach every web user, so a server or reserved-slot password is masked. An oversized value
// is none, and must stay recognizable.
EventData info_pairs(const Groups& groups) {
    InfoPairs pairs = parse_info_string(groups.back());
    for (auto& [key, value] : pairs) {
        const bool is_password = equal_ignoring_ascii_case(key, "password");
        if (is_password && value.size() <= max_userinfo_text) value = "***";
    }
    return Text{Json(pairs).dump()};
}

EventData new_map(const Groups& groups) {
    const InfoPairs pairs = parse_info_string(groups.back());
    const auto map = std::ranges::find(pairs, "mapname", &InfoPairs::value_type::first);
    return MapChange{std::nullopt, map == pairs.end() ? "" : std::string(map->second)};
}

EventData flag_action(const Groups& groups) {
    return Text{"flag:" + std::string(groups[2])};
}

EventData bomb_action(const Groups& groups) {
    return Text{"bomb:" + std::string(groups[1])};
}

// Strips the time stamp from "  12:34 Kill: ...".
std::string_view strip_time_stamp(std::string_view line) {
    constexpr std::string_view blanks = " \t";
    constexpr std::string_view digits = "0123456789";
    std::string_view rest = line;
    const auto skip = [&rest](std::string_view characters) {
        const std::size_t length = std::min(rest.find_first_not_of(characters), rest.size());
        rest.remove_prefix(length);
        return length > 0;
    };
    skip(blanks);
    if (!skip(digits) || !rest.starts_with(':')) return line;
    rest.remove_prefix(1);
    if (!skip(digits)) return line;
    skip(blanks);  // absent from minute 1000 on
    return rest;
}

}  // namespace

// Parses one kind of line. A rule is selected by the line's first word.
struct LogLineRule {
    std::string_view pattern;  // "^", a word, and the rest
    std::string_view event;    // the event key; empty for a line that is ignored
    // The capture groups with the players' slots; 0 for none.
    int client = 0;
    int target = 0;
    EventData (*data)(const Groups&) = no_data;
};

namespace {

// The most frequent kinds first.
constexpr LogLineRule rules[] = {
    {R"(^Hit:\s+(\d+)\s+(\d+)\s+(\d+)\s+(\d+):\s+.+\s+hit\s+.+\s+in the\s+.+$)",
     "EVT_CLIENT_DAMAGE", 2, 1, hit},
    {R"(^Item:\s+(\d+)\s+(\S+)$)", "EVT_CLIENT_ITEM_PICKUP", 1, 0, last_group},
    {R"(^Kill:\s+(\d+)\s+(\d+)\s+\d+:\s+.+\s+killed\s+.+\s+by\s+(\S+)$)", "EVT_CLIENT_KILL", 1, 2,
     kill},
    {R"(^ClientSpawn:\s+(\d+)$)", "EVT_CLIENT_SPAWN", 1},
    {R"(^say:\s*(\d+)\s+(.+?:\s*(.+))$)", "EVT_CLIENT_SAY", 1, 0, last_group},
    {R"(^sayteam:\s*(\d+)\s+(.+?:\s*(.+))$)", "EVT_CLIENT_TEAM_SAY", 1, 0, last_group},
    {R"(^ClientUserinfo:\s+(\d+)\s+(.+)$)", "EVT_CLIENT_INFO_CHANGE", 1, 0, info_pairs},
    {R"(^ClientUserinfoChanged:\s+(\d+)\s+(.+)$)", "EVT_CLIENT_INFO_CHANGE", 1, 0, info_pairs},
    {R"(^Flag:\s+(\d+)\s+(\d+):\s+.+$)", "EVT_CLIENT_ACTION", 1, 0, flag_action},
    {R"(^Bomb\s+(\w+)\s+by\s+(\d+)$)", "EVT_CLIENT_ACTION", 2, 0, bomb_action},
    {R"(^ClientConnect:\s+(\d+)$)", "EVT_CLIENT_CONNECT", 1},
    {R"(^ClientBegin:\s+(\d+)$)", "EVT_CLIENT_JOIN", 1},
    {R"(^ClientDisconnect:\s+(\d+)$)", "EVT_CLIENT_DISCONNECT", 1},
    {R"re(^Callvote:\s+(\d+)\s+-\s+"(.*)"$)re", "EVT_CLIENT_CALLVOTE", 1, 0, last_group},
    // Slot, account, a number and a notoriety. A player without an account has none here either.
    {R"re(^AccountValidated:\s+(\d+) - (\S+) - -?\d+ - ".*"$)re", "EVT_CLIENT_AUTH", 1, 0,
     last_group},
    {R"(^AccountRejected:\s+(\d+)\s+-\s+.+?\s+-\s+(.+)$)", ""},
    {R"(^InitRound:)", "EVT_GAME_ROUND_START"},
    {R"(^SurvivorWinner:\s+(\w+)$)", "EVT_GAME_ROUND_END", 0, 0, last_group},
    {R"(^Warmup:$)", "EVT_GAME_WARMUP"},
    {R"(^InitGame:\s*(.+)$)", "EVT_GAME_MAP_CHANGE", 0, 0, new_map},
    {R"(^ShutdownGame:)", "EVT_GAME_EXIT"},
};

std::string_view first_word(std::string_view text) {
    return text.substr(0, text.find_first_of(": \\"));
}

}  // namespace

LogLineReader::LogLineReader(const EventRegistry& events) {
    for (const LogLineRule& rule : rules) {
        const std::optional<EventId> event = events.get_id(rule.event);
        if (!event && !rule.event.empty()) throw Error("No event has the key '{}'", rule.event);
        kinds_.push_back({first_word(rule.pattern.substr(1)), &rule, Pattern(rule.pattern),
                          event.value_or(EventId{})});
    }
}

ParsedAction LogLineReader::read(const LogLine& line) const {
    const std::string_view text = strip_time_stamp(line.content);
    const auto kind = std::ranges::find(kinds_, first_word(text), &Kind::first_word);
    const auto match = kind == kinds_.end() ? std::nullopt : kind->pattern.match(text);
    if (!match) {
        if (!text.empty() && !text.starts_with('-') && log::enabled(log::Level::debug)) {
            log::debug("Unrecognized log line", {{"line", log_line_without_password(text)}});
        }
        return Unrecognized{line.raw};
    }
    const Groups& groups = *match;
    const LogLineRule& rule = *kind->rule;
    if (rule.event.empty()) {
        log::debug("Account rejected", {{"cid", slot(groups[1])}, {"reason", groups[2]}});
        return Ignored{};
    }
    Event event(kind->event, rule.data(groups));
    if (rule.client != 0) event.client_id = slot(groups[rule.client]);
    if (rule.target != 0) event.target_id = slot(groups[rule.target]);
    const std::string_view word = kind->first_word;
    event.origin.is_client_userinfo = word == "ClientUserinfo";
    event.origin.is_truncated = text.size() >= min_truncated_line;
    if (word == "say" || word == "sayteam") event.origin.chat_line = groups[2];
    return event;
}

InfoPairs parse_info_string(std::string_view text) {
    if (text.starts_with('\\')) text.remove_prefix(1);
    const std::vector<std::string_view> parts = split(text, '\\');
    InfoPairs pairs;
    pairs.reserve(parts.size() / 2);
    for (std::size_t i = 1; i < parts.size(); i += 2) pairs.emplace_back(parts[i - 1], parts[i]);
    return pairs;
}

}  // namespace qv
