#pragma once

#include <optional>
#include <random>
#include <string_view>

#include "support/game_server.h"

namespace qv::test {

// Generates random game activity: players join, change teams, chat, fight, carry flags, break
// rules, call votes and leave. Kicked players are replaced. Without outside interference, the same
// seed gives the same match. The player in the idle slot takes no action, but can be hit.
class Match {
public:
    Match(GameServer& server, int players, unsigned seed = 1,
          std::optional<int> idle_slot = std::nullopt);

    // Performs one action, which writes one to five log lines.
    void step();

private:
    void join();
    void fight(int slot);
    void chat(int slot);
    void carry_flag(int slot);

    int random(int limit) { return std::uniform_int_distribution(0, limit - 1)(generator_); }
    template <class List>
    auto& one_of(List& list) {
        return list[static_cast<std::size_t>(random(static_cast<int>(std::size(list))))];
    }

    GameServer& server_;
    const int players_;
    const std::optional<int> idle_slot_;
    std::mt19937 generator_;
    int joined_ = 0;
};

}  // namespace qv::test
