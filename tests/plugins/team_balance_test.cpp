#include "plugins/poweradminurt/team_balance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model/level.h"

namespace qv {
namespace {

// Builds players in joining order: "r10 b5 R3" is a red player with score 10, a blue one with 5 and
// a red admin with 3; "s" is a spectator.
std::vector<Client> players(std::string_view words) {
    std::vector<Client> result;
    std::size_t begin = 0;
    while (begin < words.size()) {
        const std::size_t end = std::min(words.find(' ', begin), words.size());
        const std::string name(words.substr(begin, end - begin));
        Client player("", name);
        player.serial = result.size() + 1;
        player.cid = std::to_string(result.size());
        player.score = std::stoi(name.substr(1));
        const char side = name[0];
        player.team = side == 's' ? Team::Spectator : (side | 32) == 'r' ? Team::Red : Team::Blue;
        if (side == 'R' || side == 'B') player.group_bits = bits_of_level(level::moderator);
        result.push_back(player);
        begin = end + 1;
    }
    return result;
}

std::string text(const std::vector<TeamMove>& moves) {
    std::string result;
    for (const TeamMove& move : moves) {
        result += (result.empty() ? "" : " ") + move.player.name +
                  (move.to == Team::Red ? ">red" : ">blue");
    }
    return result;
}

TEST(TeamBalance, moves_the_fewest_players) {
    struct Case {
        const char* players;
        const char* by_size;
        const char* by_score;
    };
    const Case cases[] = {
        {"", "", ""},
        {"r1 r2 b3", "", ""},                   // one player more is even
        {"r1 r2 r3", "r3>blue", "r3>blue"},     // 3 against 3
        {"r9 r2 r1 b6", "r1>blue", "r2>blue"},  // 10 against 8
        {"r1 r2 R3 b0", "r2>blue", "r2>blue"},  // admins stay
        {"R1 R2 R3", "", ""},                   // nobody may move
        {"b5 b5 b5 b5 s5", "b5>red b5>red", "b5>red b5>red"},
        {"r9 r8 b1 b2", "", "r8>blue b1>red"},  // 10 against 10
        {"r9 r8 b9 b7", "", ""},                // no exchange helps
    };
    for (const Case& c : cases) {
        EXPECT_EQ(text(even_out_sizes(players(c.players))), c.by_size) << c.players;
        EXPECT_EQ(text(even_out_scores(players(c.players))), c.by_score) << c.players;
    }
}

}  // namespace
}  // namespace qv
