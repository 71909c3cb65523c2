#include "support/game_server.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/error.h"
#include "base/thread.h"
#include "parsers/urbanterror/log_line.h"
#include "record/table.h"

namespace qv::test {

namespace {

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
        const auto datagrams = answer({buffer.data(), static_cast<size_t>(size)});
        do {
            for (const std::string& datagram : datagrams) {
                ::sendto(socket_.get(), datagram.data(), datagram.size(), 0, generic, length);
            }
        } while (without_end_ && !stop.stop_requested());
    }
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

void GameServer::answer_without_end() {
    without_end_ = true;
}

}  // namespace qv::test
