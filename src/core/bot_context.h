#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/clients.h"
#include "core/event.h"
#include "core/game.h"
#include "core/game_parser.h"
#include "rcon/rcon_client.h"
#include "storage/storage.h"

namespace qv {

// What chat commands may ask of the process that runs the bot; it calls back from an event's
// handling. A function that is absent is not offered. Each throws Error when it cannot be done, and
// nothing has changed then.
struct BotControls {
    std::function<void()> stop;             // ends the process with status 0
    std::function<void()> restart;          // a new process with the same arguments takes over
    std::function<void()> reload_settings;  // the plugins get the settings that the file holds now
};

// What everything that acts on the game works with: the shared parts of one bot, and the everyday
// actions. Any number of threads may use it at once. Each action takes as long as one exchange with
// the game server (0.4 s) and throws Error when that fails.
struct BotContext {
    const RconClient& rcon;
    Storage& storage;
    GameState& game;
    const EventRegistry& event_registry;
    const GameParser& parser;
    Clients& clients;
    // Puts an event on the bot's queue without waiting; false when it is full.
    std::function<bool(Event)> publish;
    // Asks the game server who is playing and builds the table of players anew. Takes one exchange
    // for each player.
    std::function<void()> rebuild = {};
    BotControls controls = {};

    void say(std::string_view text) const;
    void message(std::string_view cid, std::string_view text) const;
    void bigtext(std::string_view text) const;
    // Kicks and bans are published as events just before the command goes out.
    void kick(std::string_view cid, std::string_view reason) const;
    void ban(std::string_view cid, std::string_view reason) const;
    // Also stores the penalty that keeps the player out until the time is over; callers store none.
    void temp_ban(std::string_view cid, std::string_view reason, std::uint32_t minutes,
                  std::optional<std::int64_t> admin_id = {}, std::string_view keyword = {}) const;
    std::string get_cvar(std::string_view name) const;
    void set_cvar(std::string_view name, std::string_view value) const;
    // Sends any command and returns the server's answer.
    std::string write(std::string_view command) const;
};

}  // namespace qv
