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

// What chat commands can ask of the process that runs the bot. They are called on the event thread.
// An empty function is not supported. Each throws Error on failure, and has then changed nothing.
struct BotControls {
    std::function<void()> stop;             // ends the process with status 0
    std::function<void()> restart;          // replaces the process, with the same arguments
    std::function<void()> reload_settings;  // reloads the plugin settings from the file
};

inline constexpr std::string_view player_left = "the player left before the command was sent";

// Why a player was not kicked; nullopt for Delivery::answered.
std::optional<std::string_view> kick_problem(Delivery delivery);

struct BanResult {
    // False when the player has no database id or the store failed: they were only kicked.
    bool stored = false;
    Delivery kick = Delivery::queued;
};

// The shared state of one bot and its actions on the game. Thread-safe and cheap to copy.
//
// By default, as for web and fleet requests, an action waits for the server's acknowledgement and
// throws Error when the exchange fails (RconPasswordError for a wrong password). Silence is not an
// error. Plugins get a queued() copy, whose actions return at once.
//
// An action on a player is cancelled if they have left their slot by the time it would be sent. The
// overloads that take a slot act on whoever the player table has there now.
struct BotContext {
    const RconClient& rcon;
    Storage& storage;
    GameState& game;
    const EventRegistry& event_registry;
    const GameParser& parser;
    Clients& clients;
    // Puts an event on the bot's queue without waiting; false when the queue is full.
    std::function<bool(Event)> publish;
    // Rebuilds the player table from the game server. Takes one RCON exchange per player.
    std::function<void()> rebuild = {};
    BotControls controls = {};
    SendOptions send_options = {};
    // Whether the game server must confirm who is in a slot before a kick or ban is sent.
    bool confirms_players = false;

    // A copy whose commands are queued without waiting, as a new batch that keeps its order.
    // Messages get the given priority; other commands at least Priority::normal.
    BotContext queued(Priority priority) const;
    // A copy that waits for the outcome of its commands.
    BotContext waiting() const;

    // A copy for kicks and bans that name a player from a list. The list can be older than the
    // game, and the game log can be missing or late, so these first ask the game server who is in
    // the slot. If it does not confirm the player, nobody is kicked, but a ban is still stored.
    BotContext confirming() const;

    // The slot's player, as the target of an action. For a slot that is not in the table only `cid`
    // is set, and the action is sent without the slot check.
    Client player_in_slot(std::string_view cid) const;
    // The target of a kick or ban that names a player from a list: the one with that GUID, in slot
    // `cid` or else in any other. An empty GUID means the player without one in slot `cid`, nullopt
    // whoever is there. One who has left has no `cid`, so a ban is only stored. nullopt when no
    // such player is known. Throws StorageError.
    std::optional<Client> find_player(std::string_view cid,
                                      const std::optional<std::string>& guid) const;

    void say(std::string_view text) const;
    void message(const Client& player, std::string_view text) const;
    void message(std::string_view cid, std::string_view text) const;
    void bigtext(std::string_view text) const;

    // Publishes the kick as an event and removes the player. Discards their queued messages, except
    // those of this batch, which give the reason. Only Delivery::answered confirms the kick; an
    // unanswered one has been repeated once and logged at WARN. Stores nothing.
    Delivery kick(const Client& player, std::string_view reason) const;
    Delivery kick(std::string_view cid, std::string_view reason) const;

    // Stores the penalty, then kicks the player, also when storing fails. Callers store no penalty
    // of their own. `stored_reason` replaces `reason` in the penalty unless it is empty.
    BanResult ban(const Client& player, std::string_view reason,
                  std::optional<std::int64_t> admin_id = {}, std::string_view keyword = {},
                  std::string_view stored_reason = {}) const;
    BanResult temp_ban(const Client& player, std::string_view reason, std::uint32_t minutes,
                       std::optional<std::int64_t> admin_id = {},
                       std::string_view keyword = {}) const;

    // "mute <slot> <seconds>" and "unmute <slot>". They store nothing.
    Delivery mute(const Client& player, std::uint32_t seconds) const;
    Delivery unmute(const Client& player) const;

    void set_cvar(std::string_view name, std::string_view value) const;
    // Sends a console command whose reply is not read.
    Delivery execute(std::string_view command) const;
    // The same for a command that names the player's slot, such as "slap 3".
    Delivery execute_on(const Client& player, std::string_view command) const;

    // These always wait, and return the server's whole reply; empty after silence.
    std::string get_cvar(std::string_view name) const;
    std::string write(std::string_view command) const;
    // As write(), for a console that shows the reply: the rejection of the password is returned as
    // text instead of thrown.
    std::string console(std::string_view command) const;
};

}  // namespace qv
