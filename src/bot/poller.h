#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>

#include "core/bot_context.h"
#include "parsers/urbanterror/replies.h"

namespace qv {

// Asks the game server over and over for what its log does not tell: scores and pings, accounts and
// gear, the server's variables; and identifies players whose GUID arrived late. It neither adds
// players to the table nor removes them.
class Poller {
public:
    // `announce` gets the event that a player is known now, and may wait.
    Poller(const BotContext& bot, std::function<void(Event)> announce);

    // A turn every 5 seconds until the stop.
    void run(const std::stop_token& stop);
    // The questions that are due at that turn, counted from 1. Never throws.
    void turn(std::uint64_t number, const std::stop_token& stop = {});

private:
    void refresh_scores();
    void refresh_player(const Client& player);
    void promote(const Client& player, const PlayerInfo& answer);

    const BotContext& bot_;
    std::function<void(Event)> announce_;
};

}  // namespace qv
