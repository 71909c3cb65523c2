#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/event.h"
#include "model/client.h"
#include "rcon/request.h"

namespace qv {

struct LogLine {
    std::string raw;
    std::optional<std::string> timestamp;
    std::string content;
};

struct Ignored {};
struct Unrecognized {
    std::string raw;
};
using ParsedAction = std::variant<Event, Ignored, Unrecognized>;

// Whether a player is still in their slot, as the game server reports it.
enum class Presence : std::uint8_t {
    present,
    left,
    unknown,  // the server stayed silent
};

// Command templates. "%(cid)s" stands for a slot, "%(message)s", "%(name)s" and "%(value)s" for
// texts.
struct GameCommands {
    std::string say;
    std::string message;
    std::string kick;
    std::string ban;
    std::string unban;
    std::string temp_ban;
    std::string set_cvar;
};

// The game adapter: parses the game's log lines and builds its console commands. Players are named
// by their slot as text. Actions throw Error for an invalid slot or variable name, and as
// RconClient does. Most callers use BotContext, which adds the slot check and stores bans.
class GameParser {
public:
    virtual ~GameParser() = default;

    virtual std::string_view game_name() const = 0;
    virtual const GameCommands& commands() const = 0;
    virtual ParsedAction parse_line(const LogLine& line) const = 0;

    virtual std::string get_map() const = 0;
    virtual std::vector<std::string> get_player_list() const = 0;
    // Asks the game server. The player is recognised by their address.
    virtual Presence confirm_player(const Client& player, SendOptions options = {}) const = 0;
    virtual void say(std::string_view message, SendOptions options = {}) const = 0;
    virtual void message(std::string_view cid, std::string_view message,
                         SendOptions options = {}) const = 0;
    virtual Delivery kick(std::string_view cid, std::string_view reason,
                          SendOptions options = {}) const = 0;
    // Does not remove the player.
    virtual void ban(std::string_view cid, std::string_view reason,
                     SendOptions options = {}) const = 0;
    virtual Delivery temp_ban(std::string_view cid, std::string_view reason, std::uint32_t minutes,
                              SendOptions options = {}) const = 0;
    virtual void unban(std::string_view name, SendOptions options = {}) const = 0;
    // The server's whole reply; empty when it stayed silent.
    virtual std::string get_cvar(std::string_view name, SendOptions options = {}) const = 0;
    virtual void set_cvar(std::string_view name, std::string_view value,
                          SendOptions options = {}) const = 0;
};

}  // namespace qv
