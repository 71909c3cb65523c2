#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bot/bot.h"
#include "support/game_server.h"
#include "support/temp_dir.h"

namespace qv::test {

// A complete bot with all plugins, running on its own threads against a simulated server that
// enforces its flood limit. Shared by tests and benchmarks.
class LiveBot {
public:
    static constexpr int admin_slot = 0;

    // Fills the first slots, one of them with an admin, and returns when the bot follows the log.
    explicit LiveBot(int players, RconTiming timing = {});
    ~LiveBot();

    // A player whom the bot has not seen yet joins the slot.
    void join_new_player(int slot);
    const BotContext& context() const { return bot_->context(); }

    GameServer server{{.max_clients = 32}};

private:
    TempDir directory_;
    int players_seen_ = 0;
    std::unique_ptr<Storage> storage_;
    std::unique_ptr<Bot> bot_;
    std::jthread thread_;
};

struct BusyMatchReport {
    int kicks = 0;
    int bans = 0;
    int web_writes = 0;
    std::vector<std::string> problems;
};

// Plays 32 slots for the duration: kills, chat, joins, a map change, web requests in parallel, an
// admin who kicks and bans, and banned players who come back. Reports every command that the server
// ignored, every wrong player removed, and every target who is still there.
BusyMatchReport play_busy_match(LiveBot& live, std::chrono::seconds duration);

}  // namespace qv::test
