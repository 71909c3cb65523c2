#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "bot/event_handler.h"
#include "core/bot_context.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "plugins/registry.h"
#include "support/game_server.h"

namespace qv::test {

// What the bot sent to the game server, in order, without asking who someone is.
using Commands = std::vector<std::string>;

// A bot with its plugins on the simulated game server, and a store in memory. The bot follows
// the game in step with the test: each call returns when everything that follows from it has been
// done, what the game answers to the bot's commands included.
//
//     BotGame game;
//     game.join(3, "Rico", level::moderator);
//     EXPECT_THAT(game.say(3, "!slap 4"), ElementsAre("slap 4", "tell 3 ^7Slapped ^3Ana"));
//     EXPECT_THAT(game.play([](GameServer& server) { server.start_round(); }), ...);
class BotGame {
public:
    // Besides the command plugins, those with an entry run, so that no other plugin has a say.
    explicit BotGame(std::vector<PluginConfig> entries = {});

    Commands play(const std::function<void(GameServer&)>& action);
    // For an event that comes from no log line.
    Commands happen(Event event);

    // The player is known by his name and comes back under the same GUID, unless he is given one. A
    // level is stored for him first.
    Commands join(int slot, const char* name, std::uint32_t level = 0);
    Commands join(int slot, GamePlayer player, std::uint32_t level = 0);
    Commands leave(int slot);
    Commands say(int slot, std::string_view text);

    // The clock of the game stands still but for this.
    void pass(std::chrono::seconds time) { time_ += time.count(); }

    // The player as the bot sees him; nobody's record when the slot is empty.
    Client player(int slot) const;
    // What is stored against the player who first came under that name, oldest first:
    // "Kick by censor: Repeated offensive language".
    std::vector<std::string> penalties(const std::string& name) const;

    GameServer server;
    RconClient rcon;
    EventRegistry events;
    UrbanTerrorParser parser;
    GameState state;
    Clients clients;
    std::unique_ptr<Storage> storage;
    BotContext bot;
    PluginRegistry plugins;
    std::vector<Event> forwarded;  // what the bot passed on

private:
    void read_log();
    Commands catch_up();

    std::deque<Event> queue_;
    EventHandler handler_;
    std::int64_t time_ = unix_seconds(now());  // of what the log tells
    std::size_t read_log_bytes_ = 0;
    std::size_t seen_commands_ = 0;
};

inline Commands start_round(BotGame& game) {
    return game.play([](GameServer& server) { server.start_round(); });
}

inline Commands kill(BotGame& game, int attacker, int victim) {
    return game.play([=](GameServer& server) { server.kill(attacker, victim); });
}

}  // namespace qv::test
