#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "every_store.h"
#include "model/alias.h"
#include "model/group.h"
#include "model/level.h"

namespace qv {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

namespace {

const Time visit = from_unix_seconds(1'750'000'000);

std::vector<std::string> names(const std::vector<Client>& players) {
    std::vector<std::string> names;
    for (const Client& player : players) names.push_back(player.name);
    return names;
}

}  // namespace

TEST_P(EveryStore, stores_every_field_of_a_player) {
    Client player("0123456789ABCDEF", "Ünal ^1red");
    player.pbid = "pb";
    player.ip = "2001:db8::1";
    player.greeting = std::string(1000, 'g');
    player.login = "unal";
    player.password = "$2b$hash";
    player.auth = "unal";
    player.group_bits = std::uint64_t{1} << 63 | 2;
    player.auto_login = false;
    player.last_visit = visit;
    player.mask_level = 20;
    player.fleet_bits = 64;

    const auto id = store->save_client(player);
    const Client stored = found(store->get_client_by_guid("0123456789ABCDEF"));

    EXPECT_EQ(stored.id, id);
    EXPECT_EQ(stored.name, player.name);
    EXPECT_EQ(stored.pbid, "pb");
    EXPECT_EQ(stored.ip, "2001:db8::1");
    EXPECT_EQ(stored.greeting, player.greeting);
    EXPECT_EQ(stored.login, "unal");
    EXPECT_EQ(stored.password, "$2b$hash");
    EXPECT_EQ(stored.auth, "unal");
    EXPECT_EQ(stored.group_bits, player.group_bits);
    EXPECT_FALSE(stored.auto_login);
    EXPECT_EQ(stored.last_visit, visit);
    EXPECT_EQ(stored.time_add, stored.time_edit);
    EXPECT_NEAR(unix_seconds(stored.time_add), unix_seconds(now()), 5);
    EXPECT_FALSE(stored.mask_level);
    EXPECT_EQ(stored.fleet_bits, 0u);
    EXPECT_EQ(found(store->get_client(id)).guid, "0123456789ABCDEF");
}

TEST_P(EveryStore, returns_nullopt_for_an_unknown_player) {
    EXPECT_FALSE(store->get_client(1));
    EXPECT_FALSE(store->get_client_by_guid("nobody"));
}

TEST_P(EveryStore, refuses_a_second_player_with_the_same_guid) {
    add_player("twin");
    try {
        add_player("twin");
        FAIL() << "stored twice";
    } catch (const StorageError& error) {
        EXPECT_EQ(error.kind, StorageError::Kind::QueryFailed);
        EXPECT_THAT(error.what(), testing::StartsWith("Query failed: "));
    }
}

TEST_P(EveryStore, a_sighting_preserves_other_fields) {
    const auto id = add_player("anna");
    Client live = found(store->get_client(id));
    Client with_login = live;
    with_login.login = "anna";
    with_login.password = "hash";
    store->save_client(with_login);
    store->set_client_group_bits(id, 64);
    store->set_client_greeting(id, "welcome back");

    live.name = "";
    live.ip = "10.0.0.1";
    live.auth = "anna_account";
    live.last_visit = visit;
    store->save_client_sighting(live);
    live.name = "anna2";
    live.ip.reset();
    live.auth = "";
    live.last_visit.reset();
    store->save_client_sighting(live);

    const Client stored = found(store->get_client(id));
    EXPECT_EQ(stored.name, "anna2");
    EXPECT_EQ(stored.ip, "10.0.0.1");
    EXPECT_EQ(stored.auth, "anna_account");
    EXPECT_EQ(stored.last_visit, visit);
    EXPECT_EQ(stored.group_bits, 64u);
    EXPECT_EQ(stored.greeting, "welcome back");
    EXPECT_EQ(stored.login, "anna");
    EXPECT_EQ(stored.password, "hash");
}

TEST_P(EveryStore, saving_a_stored_player_keeps_guid_and_name) {
    const auto id = add_player("old");
    Client changed("other guid", "");
    changed.id = id;
    changed.greeting = "hello";
    EXPECT_EQ(store->save_client(changed), id);

    const Client stored = found(store->get_client(id));
    EXPECT_EQ(stored.guid, "GUID-old");
    EXPECT_EQ(stored.name, "old");
    EXPECT_EQ(stored.greeting, "hello");

    changed.id = 4711;
    EXPECT_EQ(store->save_client(changed), 4711);
    EXPECT_FALSE(store->get_client(4711));
}

TEST_P(EveryStore, lists_players_a_page_at_a_time) {
    const auto add = [&](const char* name, const char* ip, int day) {
        Client player(std::string("GUID-") + name, name);
        if (*ip) player.ip = ip;
        if (day > 0) player.last_visit = visit + std::chrono::days(day);
        store->save_client(player);
    };
    add("Carl", "10.1.2.3", 2);
    add("anna", "10.9.9.9", 0);  // still on the first visit
    add("Bert", "", 3);
    add("dora_x", "10.1.2.4", 1);

    struct Case {
        std::optional<std::string_view> search;
        std::string_view sort_by, order;
        std::uint32_t limit, offset;
        std::vector<std::string> names;
        std::int64_t total;
    };
    const std::vector<Case> cases{
        {{}, "last_visit", "desc", 9, 0, {"anna", "Bert", "Carl", "dora_x"}, 4},
        {{}, "last_visit", "Asc", 9, 0, {"dora_x", "Carl", "Bert", "anna"}, 4},
        {{}, "last_visit", "desc", 2, 1, {"Bert", "Carl"}, 4},
        {{}, "id", "asc", 2, 1, {"anna", "Bert"}, 4},
        {{}, "name", "asc", 9, 0, {"Bert", "Carl", "anna", "dora_x"}, 4},
        {{}, "Name", "ascending", 1, 0, {"anna"}, 4},  // unknown words: last visit, descending
        {"", "id", "asc", 0, 0, {}, 4},
        {"", "id", "asc", 9, 4, {}, 4},
        {"CARL", "id", "asc", 9, 0, {"Carl"}, 1},
        {"10.1.2", "id", "asc", 1, 0, {"Carl"}, 2},
        {"guid-b", "id", "asc", 9, 0, {"Bert"}, 1},
        {"x'; DROP TABLE clients; --", "id", "asc", 9, 0, {}, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(fmt::format("{} {} {}", c.search.value_or("-"), c.sort_by, c.order));
        const auto page = store->list_clients(c.limit, c.offset, c.search, c.sort_by, c.order);
        EXPECT_EQ(names(page.rows), c.names);
        EXPECT_EQ(page.total, c.total);
    }
}

TEST_P(EveryStore, finds_players_by_name_guid_and_earlier_name) {
    const auto anna = add_player("Anna");
    add_player("Bert");
    store->save_alias(anna, "The Hammer");
    store->save_alias(anna, "hammer2");

    EXPECT_THAT(names(store->find_clients("ann")), ElementsAre("Anna"));
    EXPECT_THAT(names(store->find_clients("guid-")), UnorderedElementsAre("Anna", "Bert"));
    for (const char* query : {"ann", "Guid-anna"}) {
        EXPECT_THAT(names(store->find_clients_by_name_or_whole_guid(query)), ElementsAre("Anna"));
    }
    for (const char* part : {"guid-", "guid-%"}) {
        EXPECT_THAT(store->find_clients_by_name_or_whole_guid(part), IsEmpty());
    }
    EXPECT_THAT(names(store->find_clients_by_alias("HAMMER")), ElementsAre("Anna"));
    store->save_alias(add_player("^1Ri^7co"), "El ^2Ja^1guar");
    for (const char* name : {"rico", "^1ri"}) {
        EXPECT_THAT(names(store->find_clients(name)), ElementsAre("^1Ri^7co"));
        EXPECT_EQ(store->list_clients(9, 0, name, "id", "asc").total, 1);
    }
    EXPECT_THAT(names(store->find_clients_by_alias("jaguar")), ElementsAre("^1Ri^7co"));
    EXPECT_THAT(store->find_clients_by_alias("Bert"), IsEmpty());
}

TEST_P(EveryStore, finds_an_exact_name_among_many_longer_ones) {
    for (int i = 0; i < 51; ++i) {
        store->save_alias(add_player("joe" + std::to_string(i)), "max" + std::to_string(i));
    }
    store->save_alias(add_player("^1J^2o^3e"), "^4M^5a^6x");
    for (const auto& found :
         {store->find_clients("joe"), store->find_clients_by_name_or_whole_guid("joe"),
          store->find_clients_by_alias("max")}) {
        ASSERT_THAT(found, SizeIs(50));
        EXPECT_EQ(found.front().name, "^1J^2o^3e");
    }
}

TEST_P(EveryStore, counts_the_uses_of_a_name) {
    const auto id = add_player("now");
    for (const char* name : {"once", "twice", "Twice", "twice"}) store->save_alias(id, name);

    const auto aliases = store->get_aliases(id);
    ASSERT_THAT(aliases, SizeIs(3));
    EXPECT_EQ(aliases[0].alias, "twice");
    EXPECT_EQ(aliases[0].num_used, 2u);
    EXPECT_EQ(aliases[1].alias, "once");
    EXPECT_EQ(aliases[2].alias, "Twice");
    EXPECT_THROW(store->save_alias(4711, "nobody"), StorageError);
}

TEST_P(EveryStore, counts_players_of_at_least_a_level) {
    std::uint64_t guid = 0;
    for (const std::uint32_t level : {0, 1, 20, 60, 80, 100}) {
        Client player(std::to_string(++guid), "p");
        player.group_bits = bits_of_level(level);
        store->save_client(player);
    }
    Client highest("highest", "p");
    highest.group_bits = std::uint64_t{1} << 63;
    store->save_client(highest);

    const std::vector<std::pair<std::uint32_t, std::int64_t>> cases{
        {0, 7},  {1, 6},  {2, 5},  {20, 5},  {21, 4}, {60, 4},
        {61, 3}, {80, 3}, {81, 2}, {100, 2}, {101, 0}};
    for (const auto& [level, count] : cases) {
        EXPECT_EQ(store->get_client_count_by_level(level), count) << "level " << level;
    }
}

TEST_P(EveryStore, only_the_first_player_becomes_owner) {
    const auto first = add_player("first");
    const auto second = add_player("second");
    EXPECT_FALSE(store->claim_ownership(4711));
    EXPECT_TRUE(store->claim_ownership(first));
    EXPECT_FALSE(store->claim_ownership(second));
    EXPECT_FALSE(store->claim_ownership(first));
    EXPECT_EQ(found(store->get_client(first)).level(), level::owner);
    EXPECT_EQ(found(store->get_client(second)).level(), level::guest);
}

TEST_P(EveryStore, starts_with_the_admin_groups) {
    std::vector<std::string> groups;
    for (const Group& group : store->get_groups()) {
        groups.push_back(
            fmt::format("{} {} {} {}", group.id, group.name, group.keyword, group.level));
    }
    EXPECT_THAT(groups,
                ElementsAre("0 Guest guest 0", "1 User user 1", "2 Regular reg 2",
                            "8 Moderator mod 20", "16 Admin admin 40", "32 Full Admin fulladmin 60",
                            "64 Senior Admin senioradmin 80", "128 Super Admin superadmin 100"));
    EXPECT_EQ(found(store->get_group(0)).name, "Guest");
    EXPECT_FALSE(store->get_group(3));
}

}  // namespace qv
