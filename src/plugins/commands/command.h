#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"

namespace qv {

class Call;

// Thrown to refuse a command; the message is the reply to the player.
class RequestError : public Error {
public:
    using Error::Error;
};

inline constexpr const char* no_permission = "^7You do not have permission to use this command";

// One chat command.
struct Command {
    std::string_view usage;  // "!kick <player> [reason]"
    std::uint32_t level;     // the minimum level
    std::string_view help;
    std::string_view plugin;
    // Runs the command and returns the reply, which may have several lines or be empty. Null for
    // commands that their plugin parses itself.
    std::string (*run)(Call& call) = nullptr;
    // The function checks permissions itself; `level` is only displayed.
    bool checks_own_permission = false;

    // The command word: "kick".
    constexpr std::string_view name() const {
        const std::string_view word = usage.substr(1);
        return word.substr(0, word.find(' '));
    }
};

// All commands, in display order.
std::span<const Command> all_commands();

// The command of that name, in lower case; null when there is none.
const Command* find_command(std::string_view name);

// The name of a command's level: "Guest", "User", "Mod", "Admin", "Senior Admin" or "Super Admin".
std::string_view level_title(std::uint32_t level);

}  // namespace qv
