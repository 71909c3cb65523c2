#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "model/chat.h"

// What a bot pushes to its master, in the form in which the store takes it.
namespace qv {

// The master skips the players of a push beyond this number.
inline constexpr std::size_t max_pushed_players = 256;

struct PushedPlayer {
    std::string guid;
    std::string name;
    std::optional<std::string> ip = {};  // as sent; not necessarily an address
    std::optional<std::string> auth = {};
    std::optional<std::uint64_t> group_bits = {};  // absent: the stored rights stay

    // True for the report of a changed level, which does not say that the player is connected.
    bool is_rights_only() const { return name.empty() && !ip; }
};

// The lines of one push belong to one server. A bot that got no answer pushes the same lines again,
// possibly followed by newer ones; the store recognizes them by `time_add` and keeps them once.
struct PushedChatLine {
    ChatMessage message;
    std::optional<std::string> guid = {};  // if present, it replaces the message's client_id
};

// An item of a push that the database refused.
struct PushFailure {
    std::string guid;
    std::string error;
};

}  // namespace qv
