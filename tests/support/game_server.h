#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/descriptor.h"
#include "model/client.h"
#include "rcon/rcon_client.h"
#include "support/temp_dir.h"

namespace qv::test {

// A player on the simulated server. An empty GUID or address is derived from the slot.
struct GamePlayer {
    std::string name = "Player";
    std::string guid = {};
    std::string ip = {};     // "bot" for one of the game's own bots
    std::uint16_t port = 0;  // 0: join() chooses one
    Team team = Team::Free;
    std::string auth = {};  // game account
    std::string gear = "GLAORWA";
    std::string armband = {};
    int score = 0;
    int ping = 48;
    bool muted = false;
    bool loading = false;  // "status" shows CNCT as the ping
    // Userinfo that a modified client puts before its other keys, such as "\\authl\\boss".
    std::string forged_keys = {};
    // False: the client sends no "cl_guid", as honest ones do at random.
    bool has_guid = true;
    // False: the client's own keys left the server no space for its "ip" key. The player is logged
    // as disconnected, but plays on with an empty userinfo.
    bool has_userinfo = true;

    std::string userinfo() const;
    std::string shown_name() const;  // the game removes blanks
};

struct GameServerOptions {
    std::string password = "rcon-secret";
    std::filesystem::path log = {};  // empty: a temporary file
    // The map cycle. The first map is loaded at once.
    std::vector<std::string> maps = {"ut4_casa", "ut4_turnpike", "ut4_abbey"};
    int max_clients = 16;
    bool logs_userinfo = true;  // false: no ClientUserinfo lines, so only "dumpuser" reveals a GUID
    std::uint16_t port = 0;     // 0: any free one
};

enum class FlagAction { dropped, returned, captured };

// A simulated game server: it serves RCON on a loopback port and writes the log of the game that
// the test plays. Like the real one, it ignores a command that arrives within 180 ms of the last
// accepted one, cuts commands at a comment, removes nobody on "banclient", refuses unknown maps and
// protected variables, changes the game type only when a map is loaded, and crashes at a "dumpuser"
// of a player with an oversized userinfo key or value.
//
//     GameServer server;
//     server.join(3, {.name = "Rico", .team = Team::Red});
//     server.say(3, "!help");
//     EXPECT_TRUE(server.wait_for("clientkick 3"));
//
// Thread-safe.
class GameServer {
public:
    explicit GameServer(GameServerOptions options = {});
    ~GameServer();
    GameServer(const GameServer&) = delete;
    GameServer& operator=(const GameServer&) = delete;

    std::uint16_t port() const { return port_; }
    SocketAddress address() const { return resolve_host_port("127.0.0.1", port_); }
    const std::string& password() const { return options_.password; }
    const std::filesystem::path& log_path() const { return options_.log; }

    // For tests that are not about timing: the server accepts commands at any rate, like a real one
    // started with rconAllowedSpamIP.
    void lift_flood_limit();
    // Lifts the flood limit and returns a client without pacing and with a short reply window.
    RconClient unpaced_client();

    // Game actions. Each writes its log lines. An action of an empty slot does nothing.
    void join(int slot, GamePlayer player);
    void leave(int slot);
    void say(int slot, std::string_view text);
    void say_team(int slot, std::string_view text);
    void rename(int slot, std::string_view name);
    // As a modified client can.
    void change_userinfo(int slot, const std::function<void(GamePlayer&)>& change);
    void change_guid(int slot, std::string_view guid);
    void change_team(int slot, Team team);
    void spawn(int slot);
    // The two kinds of lines number the weapons differently: 19 and 38 are both the M4.
    void hit(int attacker, int victim, int location = 4, int weapon = 19);
    void kill(int attacker, int victim, int weapon = 38);
    void pick_up(int slot, std::string_view item);  // "team_CTF_redflag" is the red flag
    void flag(int slot, FlagAction action);
    void bomb(int slot, std::string_view action);     // "planted", "defused"
    void call_vote(int slot, std::string_view text);  // "g_nextmap ut4_casa"
    void warm_up();
    void start_round();
    void change_map(std::string_view map);
    void crash_and_restart();               // all players vanish without a disconnect line
    void write_log(std::string_view line);  // any other line; the time stamp is added

    // Server state.
    std::vector<int> slots() const;  // the occupied ones
    std::optional<GamePlayer> player(int slot) const;
    std::string map() const { return cvar("mapname"); }
    std::string cvar(std::string_view name) const;  // empty when it is not set
    void set_cvar(std::string_view name, std::string_view value);

    // The accepted RCON commands that start with the prefix, oldest first.
    std::vector<std::string> commands(std::string_view prefix = "") const;
    // Waits for exactly this command. Each received command satisfies one call.
    bool wait_for(std::string_view command,
                  std::chrono::milliseconds timeout = std::chrono::seconds(20));
    // The same for the next command with the prefix, which is returned; empty on timeout.
    std::string wait_for_any(std::string_view prefix,
                             std::chrono::milliseconds timeout = std::chrono::seconds(20));
    // The texts of "say" and "tell" as players see them, oldest first.
    std::vector<std::string> shown_messages() const;
    // The GUIDs of the players that RCON commands removed, oldest first.
    std::vector<std::string> kicked_guids() const;
    // The number of requests that the flood limit dropped.
    int flood_drops() const;
    // How often a command crashed the server.
    int crashes() const;

    // Error injection. Commands with the prefix are recorded, but neither run nor answered: the
    // next `times` of them, or all until stop_ignoring() when `times` is 0.
    void ignore(std::string prefix = "", int times = 0);
    void stop_ignoring();
    // Limits the text in each reply datagram. All but the first datagram of the next `lost` replies
    // are lost.
    void split_replies(std::size_t bytes, int lost = 0);
    // Every reply is a datagram without text.
    void send_empty_replies(bool enabled = true);
    // The next reply is repeated until the server is destroyed.
    void repeat_reply_forever();

private:
    struct Command {
        std::string text;
        bool awaited = false;
    };
    struct IgnoreRule {
        std::string prefix;
        int times_left;
    };

    void serve(const std::stop_token& stop);
    std::vector<std::string> handle_request(std::string_view datagram,
                                            std::chrono::nanoseconds arrival);
    bool passes_flood_limit(std::chrono::nanoseconds arrival, bool has_password);
    bool ignores(std::string_view command);
    std::string run_command(const std::vector<std::string>& words);
    std::string read_or_set_variable(const std::vector<std::string>& words);
    std::string set_variable(const std::string& name, const std::string& value);
    std::string load_matching_map(const std::string& part);

    std::string status() const;
    std::string dumpuser(int slot);
    std::string player_teams() const;
    std::string server_info() const;
    std::string map_files() const;

    std::optional<std::string> await(const std::function<bool(std::string_view)>& matches,
                                     std::chrono::milliseconds timeout);

    GamePlayer* find(int slot);
    void with_player(int slot, const std::function<void(GamePlayer&)>& action);
    void remove(int slot);
    void log_connect(int slot);
    void log_begin(int slot);
    void log_userinfo(int slot);
    void log_userinfo_changed(int slot);
    void log_line(std::string_view line);
    void load_map(std::string map);
    void restart_after_crash();
    std::string next_map();

    TempDir temp_dir_;
    GameServerOptions options_;
    Descriptor socket_;
    Descriptor log_;
    std::uint16_t port_ = 0;

    mutable std::mutex mutex_;  // guards the members below
    std::condition_variable command_received_;
    std::map<int, GamePlayer> players_;
    std::map<std::string, std::string, std::less<>> cvars_;
    std::map<std::string, std::string> latched_cvars_;  // take effect at the next map load
    std::uint16_t next_port_ = 27960;                   // each connection has a port of its own
    std::chrono::steady_clock::time_point map_started_;
    std::vector<Command> commands_;
    std::vector<std::string> shown_messages_;
    std::vector<std::string> kicked_guids_;
    std::vector<IgnoreRule> ignore_rules_;
    bool has_flood_limit_ = true;
    std::chrono::nanoseconds last_accepted_{0};
    int flood_drops_ = 0;
    int crashes_ = 0;
    std::size_t max_reply_text_ = 1300;
    int truncated_replies_ = 0;
    bool sends_empty_replies_ = false;
    std::atomic<bool> repeats_reply_ = false;

    std::jthread thread_;
};

}  // namespace qv::test
