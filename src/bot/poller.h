#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "core/bot_context.h"
#include "parsers/urbanterror/replies.h"

namespace qv {

// Polls the game server for what its log does not report: scores, pings and server variables, and
// accounts and gear if the log does not show them. It also repairs what the event handler missed:
// it stores players who have no database id yet, kicks banned players and those who cannot be
// identified, and removes players lost in a server crash. Only while no log is followed, after a
// synchronization, or when the log does not show the players, does it add players to the table and
// remove those who left.
class Poller {
public:
    // `publish` gets "EVT_CLIENT_AUTH" for a player who was identified late. It may block.
    Poller(const BotContext& bot, std::function<void(Event)> publish);

    // Ticks every 5 seconds until a stop is requested.
    void run(const std::stop_token& stop);
    // Runs the queries that are due at that tick, counted from 1. Never throws.
    void tick(std::uint64_t number, const std::stop_token& stop = {});

private:
    void poll_status();
    // Whether the player table lacks the player in this row, or has somebody else in the slot.
    bool is_newcomer(const StatusPlayer& row) const;
    void update_listed(const std::vector<StatusPlayer>& rows);
    void check_log(const std::vector<StatusPlayer>& rows);
    void check_present_player(const Client& player, const StatusPlayer& row);
    void remove_if_not_reconnected(const Client& player);
    void kick_players_without_userinfo(const std::vector<StatusPlayer>& rows);
    void refresh_player(const Client& player);
    void promote(const Client& player, const PlayerInfo& info);

    BotContext bot_;  // sends with Priority::poll
    std::function<void(Event)> publish_;
    int silent_polls_ = 0;              // in a row
    std::vector<StatusPlayer> listed_;  // at the last update_listed()
    // The slot and IP of each player whom the last poll found without userinfo, or not as the log
    // shows the slot.
    std::set<std::pair<std::string, std::string>> without_userinfo_;
    std::set<std::pair<std::string, std::string>> unlogged_;
};

}  // namespace qv
