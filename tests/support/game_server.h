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

// A player on the simulated server. GUID and address are made from his slot when they are empty.
struct GamePlayer {
    std::string name = "Player";
    std::string guid = {};
    std::string ip = {};
    Team team = Team::Free;
    std::string auth = {};  // game account
    std::string gear = "GLAORWA";
    std::string armband = {};
    int score = 0;
    int ping = 48;
    bool muted = false;
};

struct GameServerOptions {
    std::string password = "rcon-secret";
    std::filesystem::path log = {};  // empty: a file that goes away with the server
    // The first one is played at once, the others follow in turn.
    std::vector<std::string> maps = {"ut4_casa", "ut4_turnpike", "ut4_abbey"};
    int max_clients = 16;
};

enum class FlagAction { dropped, returned, captured };

// A game server for tests: it answers its remote console on a loopback port, obeys it, and writes
// the log of the game that the test plays.
//
//     GameServer server;
//     server.join(3, {.name = "Rico", .team = Team::Red});
//     server.say(3, "!help");
//     EXPECT_TRUE(server.wait_for("clientkick 3"));
//
// Everything may be called from any thread.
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

    // What happens in the game. Each call writes the log lines that belong to it; a player who is
    // not there, perhaps because he was just kicked, does nothing.
    void join(int slot, GamePlayer player);
    void leave(int slot);
    void say(int slot, std::string_view text);
    void say_team(int slot, std::string_view text);
    void rename(int slot, std::string_view name);
    void change_team(int slot, Team team);
    void spawn(int slot);
    void hit(int attacker, int victim, int location = 2, int damage = 30);
    void kill(int attacker, int victim, int weapon = 19);
    void pick_up(int slot, std::string_view item);  // "team_CTF_redflag" is the red flag
    void flag(int slot, FlagAction action);
    void bomb(int slot, std::string_view action);     // "planted", "defused"
    void call_vote(int slot, std::string_view text);  // "map ut4_casa"
    void warm_up();
    void start_round();
    void end_round(Team winner);
    void change_map(std::string_view map);
    void write_log(std::string_view line);  // any other line; the time is put before it

    // What the server knows.
    std::vector<int> slots() const;  // those that are taken
    std::optional<GamePlayer> player(int slot) const;
    std::string map() const { return cvar("mapname"); }
    std::string cvar(std::string_view name) const;  // empty when it is not set
    void set_cvar(std::string_view name, std::string_view value);

    // What came over the remote console with the right password, oldest first.
    std::vector<std::string> commands(std::string_view beginning = "") const;
    // Waits until exactly this command has come. Each one that came answers one call.
    bool wait_for(std::string_view command,
                  std::chrono::milliseconds timeout = std::chrono::seconds(5));
    // The same for the next command that begins with the text; empty when none came in time.
    std::string wait_for_any(std::string_view beginning,
                             std::chrono::milliseconds timeout = std::chrono::seconds(5));
    // How many datagrams were no console request, or had a wrong password.
    int refused() const;

    // Faults. Commands that begin with the text are taken note of, but neither obeyed nor answered:
    // so many of them, or all until hear() when `times` is 0. An empty text means every command.
    void ignore(std::string beginning = "", int times = 0);
    void hear();
    // Answers go out in datagrams with at most so many bytes of text.
    void split_answers(std::size_t bytes);
    // Every answer is a datagram without text.
    void answer_without_text(bool without = true);
    // The next answer is sent again and again, until the server goes away.
    void answer_without_end();

private:
    struct Command {
        std::string text;
        bool awaited = false;
    };
    struct Ignored {
        std::string beginning;
        int times_left;
    };

    void serve(const std::stop_token& stop);
    std::vector<std::string> answer(std::string_view datagram);
    bool ignores(std::string_view command);
    std::string obey(const std::vector<std::string>& words);
    std::string read_or_set_variable(const std::vector<std::string>& words);

    std::string status() const;
    std::string dumpuser(int slot) const;
    std::string player_teams() const;
    std::string server_info() const;
    std::string map_files() const;

    std::optional<std::string> await(const std::function<bool(std::string_view)>& fits,
                                     std::chrono::milliseconds timeout);

    GamePlayer* find(int slot);
    void with_player(int slot, const std::function<void(GamePlayer&)>& act);
    void remove(int slot);
    void log_connection(int slot);
    void log_userinfo_changed(int slot);
    void log_line(std::string_view line);
    void load_map(std::string map);
    std::string next_map();

    TempDir folder_;
    GameServerOptions options_;
    Descriptor socket_;
    Descriptor log_;
    std::uint16_t port_ = 0;

    mutable std::mutex mutex_;  // guards all that follows
    std::condition_variable command_came_;
    std::map<int, GamePlayer> players_;
    std::map<std::string, std::string, std::less<>> cvars_;
    std::chrono::steady_clock::time_point map_started_;
    std::vector<Command> commands_;
    std::vector<Ignored> ignored_;
    int refused_ = 0;
    std::size_t datagram_text_ = 1300;
    bool without_text_ = false;
    std::atomic<bool> without_end_ = false;

    std::jthread thread_;
};

}  // namespace qv::test
