#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "model/chat.h"

// What a bot pushes to its master, in the form in which the store takes it.
namespace qv {

struct PushedPlayer {
    std::string guid;
    std::string name;
    std::optional<std::string> ip = {};  // as sent; not necessarily an address
    std::optional<std::string> auth = {};
    std::uint64_t group_bits = 0;  // rights on that server only, for display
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
