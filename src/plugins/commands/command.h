#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"

namespace qv {

class Call;

// Thrown by a command that cannot be carried out; the message is the answer to the player.
class RequestError : public Error {
public:
    using Error::Error;
};

inline constexpr const char* no_permission = "^7You do not have permission to use this command";

// One command that players can type in the game's chat.
struct Command {
    std::string_view usage;  // "!kick <player> [reason]"
    std::uint32_t level;     // the lowest that may use it
    std::string_view help;
    std::string_view plugin;
    // Does it and returns the answer, one line or several; an empty answer is not sent. Null for
    // commands that their plugin finds in the chat by itself.
    std::string (*run)(Call& call) = nullptr;
    // Anyone may try: the function decides, not the level.
    bool decides_itself = false;

    // The word that is typed: "kick".
    constexpr std::string_view name() const {
        const std::string_view word = usage.substr(1);
        return word.substr(0, word.find(' '));
    }
};

// Every command, in the order in which lists show them.
std::span<const Command> all_commands();

// The command of that name, in lower case; null when there is none.
const Command* find_command(std::string_view name);

// The name of a command's level: "Guest", "User", "Mod", "Admin", "Senior Admin" or "Super Admin".
std::string_view level_title(std::uint32_t level);

}  // namespace qv
