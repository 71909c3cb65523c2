// What the simulated server makes of its remote console.

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "base/text.h"
#include "record/table.h"
#include "support/game_server.h"

namespace qv::test {

namespace {

constexpr std::string_view answer_header = "\xff\xff\xff\xffprint\n";

std::string team_word(Team team) {
    std::string text(record::word(team));
    for (char& letter : text) letter = static_cast<char>(std::toupper(letter));
    return text;
}

// The words of a console command; quotation marks keep blanks together.
std::vector<std::string> command_words(std::string_view command) {
    std::vector<std::string> found;
    bool quoted = false;
    bool in_word = false;
    for (const char c : command) {
        if (c == '"') {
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

}  // namespace

// The datagrams that go back for one that came.
std::vector<std::string> GameServer::answer(std::string_view datagram) {
    const std::string opening = fmt::format("\xff\xff\xff\xffrcon \"{}\" ", options_.password);
    std::lock_guard lock(mutex_);
    if (!datagram.starts_with(opening) || !datagram.ends_with('\n')) {
        ++refused_;
        const bool is_request = datagram.starts_with("\xff\xff\xff\xffrcon ");
        if (!is_request) return {};
        return {std::string(answer_header) + "Bad rconpassword.\n"};
    }
    const std::string_view command =
        datagram.substr(opening.size(), datagram.size() - opening.size() - 1);
    commands_.push_back({std::string(command)});
    command_came_.notify_all();
    if (ignores(command)) return {};

    std::string text = obey(command_words(command));
    if (without_text_) text.clear();
    std::vector<std::string> datagrams;
    do {
        datagrams.push_back(std::string(answer_header) + text.substr(0, datagram_text_));
        text.erase(0, datagram_text_);
    } while (!text.empty());
    return datagrams;
}

bool GameServer::ignores(std::string_view command) {
    const auto rule = std::ranges::find_if(
        ignored_, [&](const Ignored& ignored) { return command.starts_with(ignored.beginning); });
    if (rule == ignored_.end()) return false;
    if (rule->times_left > 0 && --rule->times_left == 0) ignored_.erase(rule);
    return true;
}

// Carries the command out and returns what the server prints.
std::string GameServer::obey(const std::vector<std::string>& words) {
    if (words.empty()) return "";
    const std::string& name = words[0];
    const std::string argument = words.size() > 1 ? words[1] : "";
    const int slot = parse_number<int>(argument).value_or(-1);

    if (name == "status") return status();
    if (name == "players") return player_teams();
    if (name == "serverinfo") return server_info();
    if (name == "fdir") return map_files();
    if (name == "dumpuser") return dumpuser(slot);
    if (name == "say" || name == "tell" || name == "bigtext") return "";
    if (name == "map") {
        load_map(argument);
    } else if (name == "cyclemap") {
        load_map(next_map());
    } else if (name == "map_restart" || name == "restart") {
        load_map(cvars_["mapname"]);
    } else if (name == "clientkick" || name == "kick" || name == "banclient") {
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
    const bool sets = words[0] == "set" || words[0] == "seta" || words[0] == "sets";
    if (sets && words.size() >= 3) {
        cvars_[words[1]] = words[2];
        return "";
    }
    const std::string name = words[0] == "g_mapname" ? "mapname" : words[0];
    const auto variable = cvars_.find(name);
    if (variable == cvars_.end()) return fmt::format("Unknown command \"{}\"\n", words[0]);
    if (words.size() > 1) {
        variable->second = words[1];
        return "";
    }
    return fmt::format("\"{}\" is:\"{}^7\" default:\"^7\"\n", words[0], variable->second);
}

std::string GameServer::status() const {
    std::string text = fmt::format(
        "map: {}\n"
        "num score ping name            lastmsg address               qport rate\n"
        "--- ----- ---- --------------- ------- --------------------- ----- -----\n",
        cvars_.find("mapname")->second);
    for (const auto& [slot, player] : players_) {
        text += fmt::format("{:3} {:5} {:4} {:15} {:7} {:21} {:5} {:5}\n", slot, player.score,
                            player.ping, player.name + "^7", 0, player.ip + ":27960", 1234, 25000);
    }
    return text + "\n";
}

std::string GameServer::dumpuser(int slot) const {
    const auto found = players_.find(slot);
    if (found == players_.end()) return fmt::format("Player {} is not on the server\n", slot);
    const GamePlayer& player = found->second;
    std::string text = "userinfo\n--------\n";
    const auto add = [&text](std::string_view key, std::string_view value) {
        if (!value.empty()) text += fmt::format("{:20}{}\n", key, value);
    };
    add("ip", player.ip + ":27960");
    add("name", player.name);
    add("gear", player.gear);
    add("cg_rgb", player.armband);
    add("authl", player.auth);
    add("cl_guid", player.guid);
    return text;
}

std::string GameServer::player_teams() const {
    std::string text =
        fmt::format("Map: {}\nPlayers: {}\n", cvars_.find("mapname")->second, players_.size());
    for (const auto& [slot, player] : players_) {
        text += fmt::format("{}:{} TEAM:{} KILLS:{} PING:{} IP:{}:27960\n", slot, player.name,
                            team_word(player.team), player.score, player.ping, player.ip);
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
