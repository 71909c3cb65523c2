// The RCON side of the simulated game server.

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "base/text.h"
#include "parsers/urbanterror/log_line.h"
#include "record/table.h"
#include "support/game_server.h"

namespace qv::test {

namespace {

constexpr std::string_view reply_header = "\xff\xff\xff\xffprint\n";

std::string team_word(Team team) {
    std::string text(record::word(team));
    for (char& c : text) c = static_cast<char>(std::toupper(c));
    return text;
}

// Splits a console command into words. Double quotes keep blanks together; outside them, "//" ends
// the command and "/*" starts a comment that runs to "*/".
std::vector<std::string> command_words(std::string_view command) {
    std::vector<std::string> found;
    bool quoted = false;
    bool in_word = false;
    for (std::size_t i = 0; i < command.size(); ++i) {
        const char c = command[i];
        if (!quoted && command.substr(i, 2) == "//") break;
        if (!quoted && command.substr(i, 2) == "/*") {
            i = std::min(command.find("*/", i + 2), command.size()) + 1;
            in_word = false;
        } else if (c == '"') {
            quoted = !quoted;
            if (quoted) found.emplace_back();
            in_word = quoted;
        } else if (c == ' ' && !quoted) {
            in_word = false;
        } else {
            if (!in_word) found.emplace_back();
            in_word = true;
            found.back() += c;
        }
    }
    return found;
}

// The words from the given one on, as the game displays them.
std::string displayed_text(const std::vector<std::string>& words, std::size_t first) {
    std::string text = join({words.begin() + std::min(first, words.size()), words.end()}, " ");
    std::ranges::replace_if(text, [](unsigned char c) { return c == '%' || c > 127; }, '.');
    return text;
}

}  // namespace

// Returns the reply datagrams.
std::vector<std::string> GameServer::handle_request(std::string_view datagram,
                                                    std::chrono::nanoseconds arrival) {
    if (!datagram.starts_with("\xff\xff\xff\xffrcon ")) return {};
    const std::string opening = fmt::format("\xff\xff\xff\xffrcon \"{}\" ", options_.password);
    const bool has_password = !options_.password.empty() && datagram.starts_with(opening);
    std::lock_guard lock(mutex_);
    if (!passes_flood_limit(arrival, has_password)) return {};
    if (!has_password) {
        return {std::string(reply_header) + (options_.password.empty()
                                                 ? "No rconpassword set on the server.\n"
                                                 : "Bad rconpassword.\n")};
    }
    // The server skips the password up to the first blank, whether it is quoted or not.
    std::string_view command = datagram.substr(datagram.find(' ', datagram.find('"')) + 1);
    command = command.substr(0, command.find('\n'));
    commands_.push_back({std::string(command)});
    command_received_.notify_all();
    if (ignores(command)) return {};

    std::string text = run_command(command_words(command));
    if (sends_empty_replies_) text.clear();
    std::vector<std::string> datagrams;
    do {
        datagrams.push_back(std::string(reply_header) + text.substr(0, max_reply_text_));
        text.erase(0, max_reply_text_);
    } while (!text.empty());
    if (truncated_replies_ > 0) {
        --truncated_replies_;
        datagrams.resize(1);
    }
    return datagrams;
}

bool GameServer::passes_flood_limit(std::chrono::nanoseconds arrival, bool has_password) {
    const std::chrono::milliseconds min_interval(has_password ? 180 : 600);
    if (has_flood_limit_ && arrival - last_accepted_ < min_interval) {
        ++flood_drops_;
        return false;
    }
    last_accepted_ = arrival;
    return true;
}

bool GameServer::ignores(std::string_view command) {
    const auto rule = std::ranges::find_if(ignore_rules_, [&](const IgnoreRule& ignored) {
        return command.starts_with(ignored.prefix);
    });
    if (rule == ignore_rules_.end()) return false;
    if (rule->times_left > 0 && --rule->times_left == 0) ignore_rules_.erase(rule);
    return true;
}

// Runs the command and returns what the server prints.
std::string GameServer::run_command(const std::vector<std::string>& words) {
    if (words.empty()) return "";
    const std::string& name = words[0];
    const std::string argument = words.size() > 1 ? words[1] : "";
    const int slot = parse_number<int>(argument).value_or(-1);

    if (name == "status") return status();
    if (name == "players") return player_teams();
    if (name == "serverinfo") return server_info();
    if (name == "fdir") return map_files();
    if (name == "dumpuser") return dumpuser(slot);
    if (name == "map") return load_matching_map(argument);
    if (name == "bigtext" || name == "banclient") return "";
    if (name == "say" || name == "tell") {
        shown_messages_.push_back(displayed_text(words, name == "say" ? 1 : 2));
    } else if (name == "cyclemap") {
        load_map(next_map());
    } else if (name == "map_restart" || name == "restart") {
        load_map(cvars_["mapname"]);
    } else if (name == "clientkick" || name == "kick") {
        if (const GamePlayer* player = find(slot)) kicked_guids_.push_back(player->guid);
        remove(slot);
    } else if (name == "forceteam") {
        GamePlayer* player = find(slot);
        if (!player || words.size() < 3) return "Player not found\n";
        player->team = team_from_game(words[2]);
        log_userinfo_changed(slot);
    } else if (name == "mute" || name == "unmute") {
        if (GamePlayer* player = find(slot)) player->muted = name == "mute";
    } else {
        return read_or_set_variable(words);
    }
    return "";
}

std::string GameServer::read_or_set_variable(const std::vector<std::string>& words) {
    const std::string command = lower(words[0]);
    const bool sets = command == "set" || command == "seta" || command == "sets";
    if (sets && words.size() >= 3) return set_variable(words[1], words[2]);
    const std::string name = words[0] == "g_mapname" ? "mapname" : words[0];
    const auto variable = cvars_.find(name);
    if (variable == cvars_.end()) return fmt::format("Unknown command \"{}\"\n", words[0]);
    if (words.size() > 1) return set_variable(name, words[1]);
    std::string text =
        fmt::format("\"{}\" is:\"{}^7\" default:\"^7\"\n", words[0], variable->second);
    const auto latched = latched_cvars_.find(name);
    if (latched != latched_cvars_.end()) text += fmt::format("latched: \"{}\"\n", latched->second);
    return text;
}

std::string GameServer::set_variable(const std::string& name, const std::string& value) {
    static const std::map<std::string, std::string_view> protections = {
        {"mapname", "read only"},
        {"sv_cheats", "read only"},
        {"fs_basepath", "write protected"},
        {"timescale", "cheat protected"}};
    const std::string key = lower(name);
    if (protections.contains(key)) return fmt::format("{} is {}.\n", name, protections.at(key));
    if (key != "g_gametype" && key != "sv_maxclients") {
        cvars_[name] = value;
        return "";
    }
    latched_cvars_[key] = value;
    return value == cvars_[key] ? "" : fmt::format("{} will be changed upon reloading.\n", name);
}

std::string GameServer::load_matching_map(const std::string& part) {
    std::vector<std::string> maps = options_.maps;
    const bool is_exact = std::ranges::count(maps, part) > 0;
    std::erase_if(maps, [&](const std::string& map) {
        return is_exact ? map != part : !contains_ignoring_case(map, part);
    });
    if (maps.empty()) return fmt::format("No map found matching '{}'\n", part);
    if (maps.size() > 1) {
        return fmt::format("Multiple maps found matching '{}':\n {}\n", part,
                           qv::join(maps, "\n "));
    }
    load_map(maps.front());
    return "";
}

std::string GameServer::status() const {
    std::string text = fmt::format(
        "map: {}\n"
        "num score ping name            lastmsg address               qport rate\n"
        "--- ----- ---- --------------- ------- --------------------- ----- -----\n",
        cvars_.find("mapname")->second);
    for (const auto& [slot, player] : players_) {
        const std::string address =
            player.ip == "bot" ? player.ip : fmt::format("{}:{}", player.ip, player.port);
        text += fmt::format("{:3} {:5} {:>4} {:15} {:7} {:21} {:5} {:5}\n", slot, player.score,
                            player.loading ? "CNCT" : std::to_string(player.ping),
                            (player.has_userinfo ? player.name.substr(0, 31) : "") + "^7", 0,
                            address, 1234, 25000);
    }
    return text + "\n";
}

std::string GameServer::dumpuser(int slot) {
    const auto found = players_.find(slot);
    if (found == players_.end()) return fmt::format("Player {} is not on the server\n", slot);
    const GamePlayer& player = found->second;
    std::string text = "userinfo\n--------\n";
    if (!player.has_userinfo) return text;
    const std::string info = player.userinfo();
    for (const auto& [key, value] : parse_info_string(info)) {
        if (std::max(key.size(), value.size()) >= 512) {
            ++crashes_;
            restart_after_crash();
            return "";
        }
        if (!value.empty()) text += fmt::format("{:20}{}\n", key, value);
    }
    return text;
}

std::string GameServer::player_teams() const {
    std::string text =
        fmt::format("Map: {}\nPlayers: {}\n", cvars_.find("mapname")->second, players_.size());
    for (const auto& [slot, player] : players_) {
        text +=
            fmt::format("{}:{} TEAM:{} KILLS:{} PING:{} IP:{}:{}\n", slot, player.shown_name(),
                        team_word(player.team), player.score, player.ping, player.ip, player.port);
    }
    return text;
}

std::string GameServer::server_info() const {
    std::string text = "Server info settings:\n";
    for (const auto& [name, value] : cvars_) text += fmt::format("{:20}{}\n", name, value);
    return text;
}

std::string GameServer::map_files() const {
    std::string text;
    for (const std::string& map : options_.maps) text += fmt::format("maps/{}.bsp\n", map);
    return text + fmt::format("{} files listed\n", options_.maps.size());
}

}  // namespace qv::test
