#include "support/match.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

namespace qv::test {

namespace {

constexpr std::string_view names[] = {
    "Rico",   "Ana",    "Bo",   "Cypher",  "Dusty",  "Elvira", "Fjord",  "Gizmo",
    "Hazel",  "Ivo",    "Juno", "Kestrel", "Lupo",   "Mango",  "Nine",   "Otter",
    "Pepper", "Quartz", "Rook", "Sable",   "Tundra", "Umbra",  "Vesper", "Wren",
};

constexpr std::string_view chat_lines[] = {
    "hi all",
    "nice shot",
    "who took my vest?",
    "red base, two of them",
    "gg",
    "this map again",
    "!help",
    "!time",
    "!xlrstats",
    "WHY IS EVERYBODY SHOUTING",
    "you are all cheating, shit server",
};

constexpr int weapons[] = {12, 14, 16, 19, 28, 30, 38, 38, 25};
constexpr std::string_view items[] = {"ut_weapon_m4", "ut_item_vest", "ut_item_medkit"};

}  // namespace

Match::Match(GameServer& server, int players, unsigned seed, std::optional<int> idle_slot)
    : server_(server), players_(players), idle_slot_(idle_slot), generator_(seed) {}

void Match::step() {
    const std::vector<int> present = server_.slots();
    const int missing = players_ - static_cast<int>(present.size());
    if (present.size() < 2 || random(players_ * 4) < missing) return join();

    const int slot = one_of(present);
    if (slot == idle_slot_) return;
    const int chance = random(1000);
    if (chance < 600) return fight(slot);
    if (chance < 800) return server_.pick_up(slot, one_of(items));
    if (chance < 930) return chat(slot);
    if (chance < 970) return carry_flag(slot);
    if (chance < 980) return server_.change_team(slot, random(2) ? Team::Red : Team::Blue);
    if (chance < 988) return server_.leave(slot);
    if (chance < 993) return server_.rename(slot, fmt::format("{}|{}", one_of(names), random(100)));
    if (chance < 997) return server_.call_vote(slot, "g_nextmap ut4_turnpike");
    if (chance < 999) return server_.start_round();
    server_.change_map(server_.map() == "ut4_casa" ? "ut4_turnpike" : "ut4_casa");
}

void Match::join() {
    int slot = 0;
    while (server_.player(slot)) ++slot;
    const auto guid_of = [](int person) { return fmt::format("{:032X}", 0xA000 + person); };
    const auto is_connected = [&](int person) {
        return std::ranges::any_of(server_.slots(), [&](int taken) {
            return server_.player(taken).value_or(GamePlayer{}).guid == guid_of(person);
        });
    };
    // A third of the joins are returning players.
    int person = joined_ > 0 && random(3) == 0 ? random(joined_) : joined_++;
    if (is_connected(person)) person = joined_++;
    const int count = std::size(names);
    const std::string_view name = names[person % count];
    server_.join(slot, {.name = person < count ? std::string(name)
                                               : fmt::format("{}{}", name, person / count),
                        .guid = guid_of(person),
                        .ip = fmt::format("10.1.{}.{}", person / 250 % 250, person % 250 + 1),
                        .team = slot % 2 ? Team::Red : Team::Blue,
                        .auth = person % 2 ? "" : fmt::format("player{}", person),
                        .ping = 30 + random(90),
                        .has_guid = person % 8 != 7});
    server_.spawn(slot);
}

void Match::fight(int slot) {
    const std::vector<int> present = server_.slots();
    const auto team = [&](int other) { return server_.player(other).value_or(GamePlayer{}).team; };
    int victim = one_of(present);
    // Most hits are on opponents.
    if (team(victim) == team(slot)) victim = one_of(present);
    if (victim == slot) return server_.pick_up(slot, one_of(items));
    server_.hit(slot, victim, 1 + random(14), 8 + random(3));
    if (random(3) == 0) {
        server_.kill(slot, victim, one_of(weapons));
        server_.spawn(victim);
    }
}

void Match::chat(int slot) {
    random(4) ? server_.say(slot, one_of(chat_lines)) : server_.say_team(slot, one_of(chat_lines));
}

void Match::carry_flag(int slot) {
    const bool is_red = server_.player(slot).value_or(GamePlayer{}).team == Team::Red;
    server_.pick_up(slot, is_red ? "team_CTF_blueflag" : "team_CTF_redflag");
    server_.flag(slot, random(2) ? FlagAction::captured : FlagAction::dropped);
}

}  // namespace qv::test
