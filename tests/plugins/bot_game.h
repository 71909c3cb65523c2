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

// The commands that the bot sent, in order, except "dumpuser".
using Commands = std::vector<std::string>;

// A bot with its plugins, a simulated game server and an in-memory store. It runs in lockstep with
// the test: each call returns after all resulting events and commands have been processed,
// including the log lines that those commands cause.
//
//     BotGame game;
//     game.join(3, "Rico", level::moderator);
//     EXPECT_THAT(game.say(3, "!slap 4"), ElementsAre("slap 4", "tell 3 ^7Slapped ^3Ana"));
//     EXPECT_THAT(game.play([](GameServer& server) { server.start_round(); }), ...);
class BotGame {
public:
    // Only the command plugins and the plugins with an entry are enabled.
    explicit BotGame(std::vector<PluginConfig> entries = {});

    Commands play(const std::function<void(GameServer&)>& action);
    // Handles an event that has no log line.
    Commands happen(Event event);

    // Unless a GUID is given, it is derived from the name, so the same name is the same player. A
    // level above 0 is stored before the player joins.
    Commands join(int slot, const char* name, std::uint32_t level = 0);
    Commands join(int slot, GamePlayer player, std::uint32_t level = 0);
    Commands leave(int slot);
    Commands say(int slot, std::string_view text);

    // Advances the time of later events; it does not advance otherwise.
    void pass(std::chrono::seconds time) { time_ += time.count(); }

    // The player table's record; a default record for an empty slot.
    Client player(int slot) const;
    // The penalties of the player who joined under that name, oldest first: "Kick by censor:
    // Repeated offensive language".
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
    std::vector<Event> forwarded;  // the events that the handler forwarded

private:
    void read_log();
    Commands catch_up();

    std::deque<Event> queue_;
    EventHandler handler_;
    std::int64_t time_ = unix_seconds(now());  // the time given to log events
    std::size_t read_log_bytes_ = 0;
    std::size_t seen_commands_ = 0;
};

// What starts a new game. Free-for-all and gun game have no rounds.
inline constexpr void (*game_starts[])(GameServer&) = {
    [](GameServer& server) { server.start_round(); },
    [](GameServer& server) { server.change_map("ut4_abbey"); },
};

inline Commands start_round(BotGame& game) {
    return game.play([](GameServer& server) { server.start_round(); });
}

inline Commands kill(BotGame& game, int attacker, int victim) {
    return game.play([=](GameServer& server) { server.kill(attacker, victim); });
}

}  // namespace qv::test
