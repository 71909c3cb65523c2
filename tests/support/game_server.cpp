#include "support/game_server.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/error.h"
#include "base/text.h"
#include "base/thread.h"
#include "parsers/urbanterror/log_line.h"
#include "record/table.h"

namespace qv::test {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view answer_header = "\xff\xff\xff\xffprint\n";

int team_number(Team team) {
    switch (team) {
        case Team::Red:
            return 1;
        case Team::Blue:
            return 2;
        case Team::Spectator:
            return 3;
        default:
            return 0;
    }
}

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

GameServer::GameServer(GameServerOptions options) : options_(std::move(options)) {
    if (options_.log.empty()) options_.log = folder_ / "games.log";
    log_ =
        Descriptor(::open(options_.log.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
    if (!log_) throw Error("{}: {}", options_.log.string(), system_error_text(errno));

    socket_ = Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(socket_.get(), generic, length) != 0 ||
        ::getsockname(socket_.get(), generic, &length) != 0) {
        throw Error(system_error_text(errno));
    }
    port_ = ntohs(address.sin_port);

    cvars_ = {{"sv_hostname", "Quorvane test server"},
              {"sv_maxclients", std::to_string(options_.max_clients)},
              {"g_gametype", "4"},
              {"g_gear", "0"},
              {"g_gravity", "800"},
              {"g_friendlyfire", "1"},
              {"g_nextmap", ""},
              {"timelimit", "20"},
              {"fraglimit", "0"},
              {"capturelimit", "8"}};
    load_map(options_.maps.front());
    thread_ = start_thread("game-server", [this](const std::stop_token& stop) { serve(stop); });
}

GameServer::~GameServer() = default;

void GameServer::serve(const std::stop_token& stop) {
    // A datagram of its own wakes the thread for its end.
    const SocketAddress own = address();
    const std::stop_callback wake(stop, [&] {
        ::sendto(socket_.get(), "", 0, 0, reinterpret_cast<const sockaddr*>(&own.storage),
                 own.length);
    });
    std::vector<char> buffer(65536);
    while (true) {
        sockaddr_storage peer{};
        socklen_t length = sizeof peer;
        auto* generic = reinterpret_cast<sockaddr*>(&peer);
        const ssize_t size =
            ::recvfrom(socket_.get(), buffer.data(), buffer.size(), 0, generic, &length);
        if (stop.stop_requested()) return;
        if (size < 0) continue;
        for (const std::string& datagram : answer({buffer.data(), static_cast<size_t>(size)})) {
            ::sendto(socket_.get(), datagram.data(), datagram.size(), 0, generic, length);
        }
    }
}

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

GamePlayer* GameServer::find(int slot) {
    const auto player = players_.find(slot);
    return player == players_.end() ? nullptr : &player->second;
}

void GameServer::log_line(std::string_view line) {
    const auto played = std::chrono::duration_cast<std::chrono::seconds>(
                            std::chrono::steady_clock::now() - map_started_)
                            .count();
    const std::string text = fmt::format("{:3}:{:02} {}\n", played / 60, played % 60, line);
    if (::write(log_.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
        throw Error("{}: {}", options_.log.string(), system_error_text(errno));
    }
}

void GameServer::log_userinfo_changed(int slot) {
    const GamePlayer& player = players_.at(slot);
    log_line(fmt::format("ClientUserinfoChanged: {} n\\{}\\t\\{}\\r\\2\\tl\\0", slot, player.name,
                         team_number(player.team)));
}

void GameServer::log_connection(int slot) {
    const GamePlayer& player = players_.at(slot);
    log_line(fmt::format("ClientConnect: {}", slot));
    log_line(fmt::format("ClientUserinfo: {} \\ip\\{}:27960\\name\\{}\\gear\\{}\\cl_guid\\{}", slot,
                         player.ip, player.name, player.gear, player.guid));
    log_userinfo_changed(slot);
    if (!player.auth.empty()) {
        log_line(fmt::format("AccountValidated: {} - {} - {} - 6", slot, player.name, player.auth));
    }
    log_line(fmt::format("ClientBegin: {}", slot));
}

void GameServer::load_map(std::string map) {
    if (cvars_.contains("mapname")) {
        log_line("ShutdownGame:");
        log_line(std::string(60, '-'));
    }
    map_started_ = std::chrono::steady_clock::now();
    cvars_["mapname"] = std::move(map);
    std::string settings;
    for (const auto& [name, value] : cvars_) settings += fmt::format("\\{}\\{}", name, value);
    log_line("InitGame: " + settings);
    // Everybody connects anew.
    for (auto& [slot, player] : players_) {
        player.score = 0;
        log_connection(slot);
    }
}

std::string GameServer::next_map() {
    const std::string chosen = std::exchange(cvars_["g_nextmap"], "");
    if (!chosen.empty()) return chosen;
    const auto current = std::ranges::find(options_.maps, cvars_["mapname"]);
    const bool is_last = current == options_.maps.end() || current + 1 == options_.maps.end();
    return is_last ? options_.maps.front() : *(current + 1);
}

void GameServer::remove(int slot) {
    if (players_.erase(slot) > 0) log_line(fmt::format("ClientDisconnect: {}", slot));
}

void GameServer::join(int slot, GamePlayer player) {
    if (player.guid.empty()) player.guid = fmt::format("{:032X}", 0xC0FFEE00 + slot);
    if (player.ip.empty()) player.ip = fmt::format("10.0.0.{}", slot + 1);
    std::lock_guard lock(mutex_);
    players_.insert_or_assign(slot, std::move(player));
    log_connection(slot);
}

void GameServer::leave(int slot) {
    std::lock_guard lock(mutex_);
    remove(slot);
}

void GameServer::with_player(int slot, const std::function<void(GamePlayer&)>& act) {
    std::lock_guard lock(mutex_);
    if (GamePlayer* player = find(slot)) act(*player);
}

void GameServer::say(int slot, std::string_view text) {
    with_player(slot, [&](const GamePlayer& player) {
        if (!player.muted) log_line(fmt::format("say: {} {}: {}", slot, player.name, text));
    });
}

void GameServer::say_team(int slot, std::string_view text) {
    with_player(slot, [&](const GamePlayer& player) {
        if (!player.muted) log_line(fmt::format("sayteam: {} {}: {}", slot, player.name, text));
    });
}

void GameServer::rename(int slot, std::string_view name) {
    with_player(slot, [&](GamePlayer& player) {
        player.name = name;
        log_userinfo_changed(slot);
    });
}

void GameServer::change_team(int slot, Team team) {
    with_player(slot, [&](GamePlayer& player) {
        player.team = team;
        log_userinfo_changed(slot);
    });
}

void GameServer::spawn(int slot) {
    with_player(slot, [&](const GamePlayer&) { log_line(fmt::format("ClientSpawn: {}", slot)); });
}

void GameServer::hit(int attacker, int victim, int location, int damage) {
    with_player(attacker, [&](const GamePlayer& player) {
        const GamePlayer* other = find(victim);
        if (!other) return;
        log_line(fmt::format("Hit: {} {} {} {}: {} hit {} in the {}", victim, attacker, location,
                             damage, player.name, other->name, hit_location_name(location)));
    });
}

void GameServer::kill(int attacker, int victim, int weapon) {
    with_player(attacker, [&](GamePlayer& player) {
        const GamePlayer* other = find(victim);
        if (!other) return;
        player.score += attacker == victim ? -1 : 1;
        log_line(fmt::format("Kill: {} {} {}: {} killed {} by {}", attacker, victim, weapon,
                             player.name, other->name, weapon_name(weapon)));
    });
}

void GameServer::pick_up(int slot, std::string_view item) {
    with_player(slot, [&](const GamePlayer&) { log_line(fmt::format("Item: {} {}", slot, item)); });
}

void GameServer::flag(int slot, FlagAction action) {
    with_player(slot, [&](const GamePlayer& player) {
        const std::string_view flag =
            player.team == Team::Red ? "team_CTF_blueflag" : "team_CTF_redflag";
        log_line(fmt::format("Flag: {} {}: {}", slot, static_cast<int>(action), flag));
    });
}

void GameServer::bomb(int slot, std::string_view action) {
    with_player(slot,
                [&](const GamePlayer&) { log_line(fmt::format("Bomb {} by {}", action, slot)); });
}

void GameServer::call_vote(int slot, std::string_view text) {
    with_player(slot, [&](const GamePlayer&) {
        log_line(fmt::format("Callvote: {} - \"{}\"", slot, text));
    });
}

void GameServer::warm_up() {
    write_log("Warmup:");
}

void GameServer::start_round() {
    write_log("InitRound: ");
}

void GameServer::end_round(Team winner) {
    write_log(fmt::format("SurvivorWinner: {}", record::word(winner)));
}

void GameServer::change_map(std::string_view map) {
    std::lock_guard lock(mutex_);
    load_map(std::string(map));
}

void GameServer::write_log(std::string_view line) {
    std::lock_guard lock(mutex_);
    log_line(line);
}

std::vector<int> GameServer::slots() const {
    std::lock_guard lock(mutex_);
    std::vector<int> taken;
    for (const auto& [slot, player] : players_) taken.push_back(slot);
    return taken;
}

std::optional<GamePlayer> GameServer::player(int slot) const {
    std::lock_guard lock(mutex_);
    const auto player = players_.find(slot);
    if (player == players_.end()) return std::nullopt;
    return player->second;
}

std::string GameServer::cvar(std::string_view name) const {
    std::lock_guard lock(mutex_);
    const auto variable = cvars_.find(name);
    return variable == cvars_.end() ? "" : variable->second;
}

void GameServer::set_cvar(std::string_view name, std::string_view value) {
    std::lock_guard lock(mutex_);
    cvars_.insert_or_assign(std::string(name), std::string(value));
}

std::vector<std::string> GameServer::commands(std::string_view beginning) const {
    std::lock_guard lock(mutex_);
    std::vector<std::string> found;
    for (const Command& command : commands_) {
        if (command.text.starts_with(beginning)) found.push_back(command.text);
    }
    return found;
}

bool GameServer::wait_for(std::string_view command, std::chrono::milliseconds timeout) {
    return await([&](std::string_view text) { return text == command; }, timeout).has_value();
}

std::string GameServer::wait_for_any(std::string_view beginning,
                                     std::chrono::milliseconds timeout) {
    return await([&](std::string_view text) { return text.starts_with(beginning); }, timeout)
        .value_or("");
}

std::optional<std::string> GameServer::await(const std::function<bool(std::string_view)>& fits,
                                             std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    std::optional<std::string> found;
    command_came_.wait_for(lock, timeout, [&] {
        for (Command& command : commands_) {
            if (command.awaited || !fits(command.text)) continue;
            command.awaited = true;
            found = command.text;
            return true;
        }
        return false;
    });
    return found;
}

int GameServer::refused() const {
    std::lock_guard lock(mutex_);
    return refused_;
}

void GameServer::ignore(std::string beginning, int times) {
    std::lock_guard lock(mutex_);
    ignored_.push_back({std::move(beginning), times});
}

void GameServer::hear() {
    std::lock_guard lock(mutex_);
    ignored_.clear();
}

void GameServer::split_answers(std::size_t bytes) {
    std::lock_guard lock(mutex_);
    datagram_text_ = bytes;
}

void GameServer::answer_without_text(bool without) {
    std::lock_guard lock(mutex_);
    without_text_ = without;
}

}  // namespace qv::test
