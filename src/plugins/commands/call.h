#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/bot_context.h"
#include "model/penalty.h"
#include "plugins/commands/command.h"
#include "plugins/commands/command_state.h"

namespace qv {

// Where the reply to a command is shown.
enum class Channel { Private, Public, BigText };

// One invocation of a chat command. Arguments are consumed in order; a missing one throws
// RequestError with the command's usage line.
class Call {
public:
    // `issuer` issued the command and gets the replies; it runs with the rights of `player`.
    Call(const Command& command, std::string_view arguments, const BotContext& bot,
         CommandState& state, const Client& issuer, const Client& player, Channel channel);

    const BotContext& bot;
    CommandState& state;
    const Client& player;  // differs from the issuer only under !runas

    // Checks the level and runs the command. Throws RequestError.
    std::string run();
    // The same for another command line, with or without "!", as if that player had typed it.
    std::string run_as(const Client& other, std::string_view line) const;
    // Sends a reply. A command normally returns its reply instead.
    void answer(std::string_view text) const;
    // The same, but only to the caller whatever the command's prefix: for refusals and errors.
    void answer_privately(std::string_view text) const;

    bool has_more() const { return !arguments_.empty(); }
    std::string_view peek_word() const;  // empty when there is none
    std::string_view word();
    std::string_view rest();
    std::string rest_or(std::string_view otherwise);
    [[noreturn]] void throw_usage() const;

    // Consumes a player argument: a slot, "@" and a database id, or part of a name. Throws
    // RequestError unless it matches exactly one connected player.
    Client one_player();
    // As one_player(), and the player's level must not exceed the caller's.
    Client one_target();
    // As one_target(), and the player must not be the caller.
    Client one_other_target();
    // As one_player() and one_target(), but stored players who are offline match too.
    Client one_known_player();
    Client one_known_target();
    void check_may_act_on(const Client& target) const;

    // Whether that is the issuer, or the player whom the command runs as.
    bool is_caller(const Client& other) const {
        return other.id == issuer_.id || other.id == player.id;
    }

    // The issuer's database id, if there is one.
    std::optional<std::int64_t> admin_id() const;
    // Stores a penalty from the issuer. Does nothing for a target without a database id.
    void store(PenaltyType type, const Client& target, std::string_view reason,
               std::optional<std::uint32_t> seconds = {}) const;

private:
    const Command& command_;
    std::string_view arguments_;
    const Client& issuer_;
    Channel channel_;
};

}  // namespace qv
