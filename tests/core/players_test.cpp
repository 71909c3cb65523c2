#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "core/clients.h"
#include "model/level.h"

namespace qv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> names(const std::vector<Client>& players) {
    std::vector<std::string> found;
    for (const Client& player : players) found.push_back(player.name);
    return found;
}

TEST(Levels, are_the_highest_group_bit) {
    struct Case {
        std::uint64_t bits;
        std::uint32_t level;
    };
    constexpr std::uint64_t bit = 1;
    for (const auto& [bits, level] : std::initializer_list<Case>{
             {0, 0},
             {bit << 1, 1},
             {bit << 40 | bit << 2 | 1, 40},
             {bit << 60, 60},
             {bit << 61 | bit << 60, 80},
             {bit << 62, 100},
             {std::numeric_limits<std::uint64_t>::max(), 100},
         }) {
        EXPECT_EQ(level_of_bits(bits), level) << bits;
    }
    for (const std::uint32_t level : {0u, 1u, 2u, 20u, 40u, 60u, 80u, 100u}) {
        EXPECT_EQ(level_of_bits(bits_of_level(level)), level);
    }
    EXPECT_EQ(level_of_bits(bits_of_level(79)), 60u);
    EXPECT_EQ(level_of_bits(bits_of_level(99)), 80u);
    EXPECT_EQ(bits_of_level(1000), bits_of_level(100));
}

TEST(Rights, come_from_own_or_granted_bits_and_never_from_the_mask) {
    Client player("GUID", "Rico");
    player.group_bits = bits_of_level(20);
    player.mask_level = 100;
    EXPECT_EQ(player.level(), 20u);
    EXPECT_EQ(player.shown_level(), 100u);
    player.fleet_bits = bits_of_level(60);
    EXPECT_EQ(player.level(), 60u);
}

TEST(Teams, read_as_the_game_writes_them) {
    EXPECT_EQ(team_from_game(" 1 "), Team::Red);
    EXPECT_EQ(team_from_game("BLUE"), Team::Blue);
    EXPECT_EQ(team_from_game("0"), Team::Free);
    EXPECT_EQ(team_from_game("spectator"), Team::Spectator);
    for (const char* text : {"", "ReD", "4", "spec"}) {
        EXPECT_EQ(team_from_game(text), Team::Unknown) << text;
    }
}

TEST(Addresses, are_normalised) {
    EXPECT_EQ(ip_address("10.0.0.5"), "10.0.0.5");
    EXPECT_EQ(ip_address("2001:DB8:0:0::1"), "2001:db8::1");
    for (const std::string_view text : {"", "bot", "10.0.0.5:27960", "10.0.0.256", "10.0.0"}) {
        EXPECT_EQ(ip_address(text), std::nullopt) << text;
    }
}

TEST(PlayerTable, iterates_in_slot_order) {
    Clients players;
    players.connect("10", Client("c", "Ten"));
    players.connect("2", Client("b", "Two"));
    players.connect("0", Client("a", "Zero"));
    EXPECT_THAT(names(players.get_all()), ElementsAre("Zero", "Two", "Ten"));
    EXPECT_EQ(players.get_by_id(0)->name, "Zero");
    EXPECT_THAT(names(players.find_by_name("T")), ElementsAre("Two", "Ten"));
    EXPECT_EQ(players.disconnect("2")->name, "Two");
    EXPECT_EQ(players.disconnect("2"), std::nullopt);
    EXPECT_EQ(players.count(), 2u);
}

TEST(PlayerTable, names_the_players_who_left_within_a_period) {
    Clients players;
    players.connect("3", Client("a", "Ana"));
    players.connect("4", Client("b", "Bo"));
    players.disconnect("3");
    EXPECT_THAT(players.names_left_within(std::chrono::hours(1)), ElementsAre("Ana"));
    EXPECT_THAT(players.names_left_within(std::chrono::seconds(0)), IsEmpty());
}

TEST(PlayerTable, names_the_other_player_who_held_a_slot_within_a_period) {
    const auto player = [](const char* guid, const char* name, const char* ip) {
        Client client(guid, name);
        client.ip = ip;
        return client;
    };
    Clients players;
    players.connect("3", player("EVE", "Eve", "10.0.0.1"));
    players.disconnect("3");
    EXPECT_EQ(players.predecessor_within("3", std::chrono::hours(1)), std::nullopt) << "empty";
    // Some clients connect twice, the first time without a GUID.
    for (const char* guid : {"", "BO"}) {
        players.disconnect("3");
        players.connect("3", player(guid, "Bo", "10.0.0.2"));
        EXPECT_EQ(players.predecessor_within("3", std::chrono::hours(1)), "Eve") << guid;
    }
    EXPECT_EQ(players.predecessor_within("3", std::chrono::seconds(0)), std::nullopt);

    players.connect("4", player("", "Bo", "10.0.0.2"));
    players.disconnect("4");
    players.connect("4", player("BO", "Renamed", "10.0.0.2"));
    EXPECT_EQ(players.predecessor_within("4", std::chrono::hours(1)), std::nullopt) << "the same";
}

TEST(PlayerTable, does_not_apply_a_stale_update_to_the_next_occupant) {
    Clients players;
    const std::uint64_t first = players.connect("3", Client("a", "Ana"));
    const auto rename = [](Client& player) { player.name = "changed"; };
    EXPECT_TRUE(players.update_same("3", first, rename));
    EXPECT_EQ(players.get_by_cid("3")->name, "changed");

    const std::uint64_t second = players.connect("3", Client("b", "Bo"));
    EXPECT_FALSE(players.update_same("3", first, rename));
    EXPECT_EQ(players.get_by_cid("3")->name, "Bo");
    EXPECT_EQ(players.get_by_cid("3")->serial, second);
    EXPECT_EQ(players.get_by_cid("3")->cid, "3");
    EXPECT_FALSE(players.update("4", rename));
}

TEST(PlayerVariables, belong_to_one_plugin) {
    Client player("GUID", "Rico");
    player.set_var("spree", "kills", 3);
    player.set_var("spree", "kills", 4);
    ASSERT_NE(player.get_var("spree", "kills"), nullptr);
    EXPECT_EQ(*player.get_var("spree", "kills"), 4);
    EXPECT_EQ(player.get_var("spree", "deaths"), nullptr);
    EXPECT_EQ(player.get_var("stats", "kills"), nullptr);
}

}  // namespace
}  // namespace qv
