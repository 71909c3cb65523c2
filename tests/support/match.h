#pragma once

#include <random>
#include <string_view>

#include "support/game_server.h"

namespace qv::test {

// Players who play by themselves: they join, choose sides, chat, fight, carry flags, misbehave,
// call votes and leave; those who are kicked are replaced. The same seed gives the same match as
// long as nobody interferes.
class Match {
public:
    Match(GameServer& server, int players, unsigned seed = 1);

    // One more thing happens: one to five log lines.
    void step();

private:
    void join();
    void fight(int slot);
    void chat(int slot);
    void carry_flag(int slot);

    int random(int limit) { return std::uniform_int_distribution(0, limit - 1)(dice_); }
    template <class List>
    auto& one_of(List& list) {
        return list[static_cast<std::size_t>(random(static_cast<int>(std::size(list))))];
    }

    GameServer& server_;
    const int players_;
    std::mt19937 dice_;
    int joined_ = 0;
};

}  // namespace qv::test
