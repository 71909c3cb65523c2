#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/event.h"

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

// The one place that knows which game is served: it reads the game's log and acts on its server.
// Players are named by their slot as text. Actions throw Error when the command could not be sent,
// or when a slot or a variable name is none; what the server thinks of it is not known.
class GameParser {
public:
    virtual ~GameParser() = default;

    virtual std::string_view game_name() const = 0;
    virtual const GameCommands& commands() const = 0;
    virtual ParsedAction parse_line(const LogLine& line) const = 0;

    virtual std::string get_map() const = 0;
    virtual std::vector<std::string> get_player_list() const = 0;
    virtual void say(std::string_view message) const = 0;
    virtual void message(std::string_view cid, std::string_view message) const = 0;
    virtual void kick(std::string_view cid, std::string_view reason) const = 0;
    virtual void ban(std::string_view cid, std::string_view reason) const = 0;
    virtual void temp_ban(std::string_view cid, std::string_view reason,
                          std::uint32_t minutes) const = 0;
    virtual void unban(std::string_view name) const = 0;
    // The server's whole answer; empty when it stayed silent.
    virtual std::string get_cvar(std::string_view name) const = 0;
    virtual void set_cvar(std::string_view name, std::string_view value) const = 0;
};

}  // namespace qv
