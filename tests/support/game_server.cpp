#include "support/game_server.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/error.h"
#include "base/thread.h"
#include "record/table.h"
#include "support/eventually.h"

namespace qv::test {

namespace {

constexpr std::size_t max_log_line = 1023;  // with its line feed

// As hit and kill lines number and spell them.
const std::map<int, std::string_view> hit_locations = {
    {1, "Head"},           {2, "Helmet"},           {3, "Torso"},           {4, "Vest"},
    {5, "Left Arm"},       {6, "Right Arm"},        {7, "Groin"},           {8, "Butt"},
    {9, "Left Upper Leg"}, {10, "Right Upper Leg"}, {11, "Left Lower Leg"}, {12, "Right Lower Leg"},
    {13, "Left Foot"},     {14, "Right Foot"},
};
const std::map<int, std::string_view> kill_weapons = {
    {12, "UT_MOD_KNIFE"},     {14, "UT_MOD_BERETTA"}, {16, "UT_MOD_SPAS"},  {19, "UT_MOD_LR300"},
    {25, "UT_MOD_HEGRENADE"}, {28, "UT_MOD_SR8"},     {30, "UT_MOD_AK103"}, {38, "UT_MOD_M4"},
};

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

struct Datagram {
    std::string bytes;
    sockaddr_storage peer{};
    socklen_t peer_length = 0;
    // The kernel's time stamp, so that the flood limit does not depend on when a thread runs.
    std::chrono::nanoseconds arrival{};
};

// Blocks. An error gives an empty datagram.
Datagram receive(int socket) {
    Datagram datagram{.bytes = std::string(65536, '\0')};
    iovec data{datagram.bytes.data(), datagram.bytes.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(timespec))] = {};
    msghdr message{&datagram.peer, sizeof datagram.peer, &data, 1, control, sizeof control, 0};
    datagram.bytes.resize(std::max<ssize_t>(::recvmsg(socket, &message, 0), 0));
    datagram.peer_length = message.msg_namelen;
    timespec time{};
    if (const cmsghdr* header = CMSG_FIRSTHDR(&message)) {
        std::memcpy(&time, CMSG_DATA(header), sizeof time);
    }
    datagram.arrival = std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    return datagram;
}

void send_empty_datagram(int socket, const SocketAddress& to) {
    ::sendto(socket, "", 0, 0, reinterpret_cast<const sockaddr*>(&to.storage), to.length);
}

// The kernel starts time-stamping asynchronously; until then it stamps a datagram when it is read.
void enable_time_stamps(int socket, const SocketAddress& own) {
    const int enable = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_TIMESTAMPNS, &enable, sizeof enable);
    eventually([&] {
        send_empty_datagram(socket, own);
        const auto before_read = std::chrono::system_clock::now().time_since_epoch();
        return receive(socket).arrival <= before_read;
    });
}

}  // namespace

std::string GamePlayer::userinfo() const {
    const bool has_address = ip != "bot" && has_userinfo;
    std::string text = has_address ? fmt::format("\\ip\\{}:{}", ip, port) : "";
    text += forged_keys;
    const std::pair<std::string_view, std::string_view> pairs[] = {
        {"name", name},
        {"gear", gear},
        {"cg_rgb", armband},
        {"authl", auth},
        {"cl_guid", has_guid ? std::string_view(guid) : ""}};
    for (const auto& [key, value] : pairs) {
        if (!value.empty()) text += fmt::format("\\{}\\{}", key, value);
    }
    return text;
}

std::string GamePlayer::shown_name() const {
    std::string shown = name;
    std::erase(shown, ' ');
    return shown;
}

GameServer::GameServer(GameServerOptions options) : options_(std::move(options)) {
    if (options_.log.empty()) options_.log = temp_dir_ / "games.log";
    std::filesystem::create_directory(temp_dir_ / "q3ut4");
    log_ =
        Descriptor(::open(options_.log.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
    if (!log_) throw Error("{}: {}", options_.log.string(), system_error_text(errno));

    socket_ = Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(options_.port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(socket_.get(), generic, length) != 0 ||
        ::getsockname(socket_.get(), generic, &length) != 0) {
        throw Error(system_error_text(errno));
    }
    port_ = ntohs(address.sin_port);
    enable_time_stamps(socket_.get(), this->address());

    cvars_ = {{"sv_hostname", "Quorvane test server"},
              {"sv_maxclients", std::to_string(options_.max_clients)},
              {"fs_basepath", temp_dir_.path().string()},
              {"fs_homepath", "/nonexistent"},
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
    // An empty datagram wakes the thread when it is to stop.
    const std::stop_callback wake(stop, [&] { send_empty_datagram(socket_.get(), address()); });
    while (!stop.stop_requested()) {
        const Datagram request = receive(socket_.get());
        const std::vector<std::string> replies = handle_request(request.bytes, request.arrival);
        do {
            for (const std::string& reply : replies) {
                ::sendto(socket_.get(), reply.data(), reply.size(), 0,
                         reinterpret_cast<const sockaddr*>(&request.peer), request.peer_length);
            }
        } while (repeats_reply_ && !stop.stop_requested());
    }
}

GamePlayer* GameServer::find(int slot) {
    const auto player = players_.find(slot);
    return player == players_.end() ? nullptr : &player->second;
}

void GameServer::log_line(std::string_view line) {
    const auto elapsed = std::chrono::duration_cast<std::chrono::seconds>(
                             std::chrono::steady_clock::now() - map_started_)
                             .count();
    std::string text = fmt::format("{:3}:{:02} {}\n", elapsed / 60, elapsed % 60, line);
    text.resize(std::min(text.size(), max_log_line));
    if (::write(log_.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
        throw Error("{}: {}", options_.log.string(), system_error_text(errno));
    }
}

void GameServer::log_userinfo(int slot) {
    if (!options_.logs_userinfo) return;
    log_line(fmt::format("ClientUserinfo: {} {}", slot, players_.at(slot).userinfo()));
}

void GameServer::log_userinfo_changed(int slot) {
    const GamePlayer& player = players_.at(slot);
    log_line(fmt::format("ClientUserinfoChanged: {} n\\{}\\t\\{}\\r\\2\\tl\\0", slot,
                         player.shown_name(), team_number(player.team)));
}

void GameServer::log_connect(int slot) {
    log_line(fmt::format("ClientConnect: {}", slot));
    log_userinfo(slot);
    log_userinfo_changed(slot);
}

// What follows when the player has loaded the map.
void GameServer::log_begin(int slot) {
    const GamePlayer& player = players_.at(slot);
    if (player.has_userinfo) {
        const bool has_account = !player.auth.empty();
        log_line(fmt::format("AccountValidated: {} - {} - {} - \"{}\"", slot, player.auth,
                             has_account ? -1 : 0, has_account ? "" : "0"));
        for (int i = 0; i < 2; ++i) {
            log_userinfo(slot);
            log_userinfo_changed(slot);
        }
    } else {
        log_line(fmt::format("ClientDisconnect: {}", slot));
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
    for (const auto& [name, value] : std::exchange(latched_cvars_, {})) cvars_[name] = value;
    std::string settings;
    for (const auto& [name, value] : cvars_) settings += fmt::format("\\{}\\{}", name, value);
    log_line("InitGame: " + settings);
    // A map start reconnects every player.
    for (auto& [slot, player] : players_) {
        player.score = 0;
        log_connect(slot);
    }
    for (const auto& [slot, player] : players_) log_begin(slot);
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
    if (player.port == 0) player.port = next_port_++;
    players_.insert_or_assign(slot, std::move(player));
    log_line(fmt::format("Session data initialised for client on slot {} at 148095", slot));
    log_connect(slot);
    log_begin(slot);
}

void GameServer::leave(int slot) {
    std::lock_guard lock(mutex_);
    remove(slot);
}

void GameServer::with_player(int slot, const std::function<void(GamePlayer&)>& action) {
    std::lock_guard lock(mutex_);
    if (GamePlayer* player = find(slot)) action(*player);
}

void GameServer::say(int slot, std::string_view text) {
    with_player(slot, [&](const GamePlayer& player) {
        if (!player.muted) log_line(fmt::format("say: {} {}: {}", slot, player.shown_name(), text));
    });
}

void GameServer::say_team(int slot, std::string_view text) {
    with_player(slot, [&](const GamePlayer& player) {
        if (!player.muted)
            log_line(fmt::format("sayteam: {} {}: {}", slot, player.shown_name(), text));
    });
}

void GameServer::rename(int slot, std::string_view name) {
    with_player(slot, [&](GamePlayer& player) {
        player.name = name;
        log_userinfo_changed(slot);
    });
}

void GameServer::change_userinfo(int slot, const std::function<void(GamePlayer&)>& change) {
    with_player(slot, [&](GamePlayer& player) {
        change(player);
        player.has_userinfo = true;
        log_userinfo(slot);
    });
}

void GameServer::change_guid(int slot, std::string_view guid) {
    change_userinfo(slot, [&](GamePlayer& player) { player.guid = guid; });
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

void GameServer::hit(int attacker, int victim, int location, int weapon) {
    with_player(attacker, [&](const GamePlayer& player) {
        const GamePlayer* other = find(victim);
        if (!other) return;
        log_line(fmt::format("Hit: {} {} {} {}: {} hit {} in the {}", victim, attacker, location,
                             weapon, player.shown_name(), other->shown_name(),
                             hit_locations.at(location)));
    });
}

void GameServer::kill(int attacker, int victim, int weapon) {
    with_player(attacker, [&](GamePlayer& player) {
        const GamePlayer* other = find(victim);
        if (!other) return;
        player.score += attacker == victim ? -1 : 1;
        log_line(fmt::format("Kill: {} {} {}: {} killed {} by {}", attacker, victim, weapon,
                             player.shown_name(), other->shown_name(), kill_weapons.at(weapon)));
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

void GameServer::change_map(std::string_view map) {
    std::lock_guard lock(mutex_);
    load_map(std::string(map));
}

void GameServer::crash_and_restart() {
    std::lock_guard lock(mutex_);
    restart_after_crash();
}

void GameServer::restart_after_crash() {
    players_.clear();
    cvars_.erase("mapname");  // no ShutdownGame line either
    load_map(options_.maps.front());
}

void GameServer::write_log(std::string_view line) {
    std::lock_guard lock(mutex_);
    log_line(line);
}

std::vector<int> GameServer::slots() const {
    std::lock_guard lock(mutex_);
    std::vector<int> occupied;
    for (const auto& [slot, player] : players_) occupied.push_back(slot);
    return occupied;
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

std::vector<std::string> GameServer::commands(std::string_view prefix) const {
    std::lock_guard lock(mutex_);
    std::vector<std::string> found;
    for (const Command& command : commands_) {
        if (command.text.starts_with(prefix)) found.push_back(command.text);
    }
    return found;
}

bool GameServer::wait_for(std::string_view command, std::chrono::milliseconds timeout) {
    return await([&](std::string_view text) { return text == command; }, timeout).has_value();
}

std::string GameServer::wait_for_any(std::string_view prefix, std::chrono::milliseconds timeout) {
    return await([&](std::string_view text) { return text.starts_with(prefix); }, timeout)
        .value_or("");
}

std::optional<std::string> GameServer::await(const std::function<bool(std::string_view)>& matches,
                                             std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    std::optional<std::string> found;
    command_received_.wait_for(lock, timeout, [&] {
        for (Command& command : commands_) {
            if (command.awaited || !matches(command.text)) continue;
            command.awaited = true;
            found = command.text;
            return true;
        }
        return false;
    });
    return found;
}

std::vector<std::string> GameServer::shown_messages() const {
    std::lock_guard lock(mutex_);
    return shown_messages_;
}

std::vector<std::string> GameServer::kicked_guids() const {
    std::lock_guard lock(mutex_);
    return kicked_guids_;
}

int GameServer::flood_drops() const {
    std::lock_guard lock(mutex_);
    return flood_drops_;
}

int GameServer::crashes() const {
    std::lock_guard lock(mutex_);
    return crashes_;
}

void GameServer::lift_flood_limit() {
    std::lock_guard lock(mutex_);
    has_flood_limit_ = false;
}

RconClient GameServer::unpaced_client() {
    using namespace std::chrono_literals;
    lift_flood_limit();
    return {address(), password(),
            RconTiming{.reply_window = 20ms, .silence_timeout = 1s, .command_interval = 0ms}};
}

void GameServer::ignore(std::string prefix, int times) {
    std::lock_guard lock(mutex_);
    ignore_rules_.push_back({std::move(prefix), times});
}

void GameServer::stop_ignoring() {
    std::lock_guard lock(mutex_);
    ignore_rules_.clear();
}

void GameServer::split_replies(std::size_t bytes, int lost) {
    std::lock_guard lock(mutex_);
    max_reply_text_ = bytes;
    truncated_replies_ = lost;
}

void GameServer::send_empty_replies(bool enabled) {
    std::lock_guard lock(mutex_);
    sends_empty_replies_ = enabled;
}

void GameServer::repeat_reply_forever() {
    repeats_reply_ = true;
}

}  // namespace qv::test
