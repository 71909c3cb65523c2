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

// Where answers go.
enum class Channel { Private, Public, BigText };

// A command that a player typed, while it runs. Arguments are taken one after another; a missing
// one is refused with the command's usage line.
class Call {
public:
    // `typed_by` gives the command and gets the answers; it runs with the rights of `player`.
    Call(const Command& command, std::string_view arguments, const BotContext& bot,
         CommandState& state, const Client& typed_by, const Client& player, Channel channel);

    const BotContext& bot;
    CommandState& state;
    const Client& player;  // another than the one who typed it only under !runas

    // Checks the rights and carries the command out. Throws RequestError.
    std::string run();
    // The same for another command line, with or without "!", as if that player had typed it.
    std::string run_as(const Client& other, std::string_view line) const;
    // Sends an answer right now; a command that returns needs none.
    void answer(std::string_view text) const;
    // The same, but only to the caller whatever the command's prefix: for refusals and errors.
    void answer_privately(std::string_view text) const;

    bool has_more() const { return !arguments_.empty(); }
    std::string_view peek_word() const;  // empty without one
    std::string_view word();
    std::string_view rest();
    std::string rest_or(std::string_view otherwise);
    [[noreturn]] void refuse_usage() const;

    // The next word names a player: a slot, "@" and a database id, or part of a name. Throws
    // RequestError unless it is exactly one player on the server.
    Client one_player();
    // As one_player(), for what is done to him: the caller's level must reach his.
    Client one_target();
    // As one_target(), for what would take the bot out of his own hands.
    Client one_other_target();
    // As one_player() and one_target(), but someone who is not on the server will do.
    Client one_known_player();
    Client one_known_target();
    void check_may_act_on(const Client& target) const;

    // The database id of the player who typed the command, once he has one.
    std::optional<std::int64_t> admin_id() const;
    // Stores a penalty given by him. Someone without a stored record gets none.
    void store(PenaltyType type, const Client& target, std::string_view reason,
               std::optional<std::uint32_t> seconds = {}) const;

private:
    const Command& command_;
    std::string_view arguments_;
    const Client& typed_by_;
    Channel channel_;
};

}  // namespace qv
