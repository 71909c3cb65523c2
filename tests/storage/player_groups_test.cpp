#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "model/fleet.h"
#include "model/player_groups.h"
#include "model/pushed.h"
#include "storage/create_storage.h"

namespace qv {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

class PlayerGroups : public testing::Test {
protected:
    Storage::Id add_player(const char* name, std::uint64_t group_bits, const char* ip = "",
                           const char* auth = "") {
        Client player(name, name);
        player.group_bits = group_bits;
        if (*ip) player.ip = ip;
        player.auth = auth;
        return store->save_client(player);
    }

    Storage::Id add_server() {
        GameServer server;
        server.name = "server";
        return store->save_server(server);
    }

    std::vector<std::string> group_names(Storage::Id server_id) {
        std::vector<std::string> names;
        for (const auto& group : store->get_server_player_groups(server_id))
            names.push_back(group.name);
        return names;
    }

    std::unique_ptr<Storage> store = create_storage("sqlite://:memory:");
};

constexpr std::uint64_t highest = std::uint64_t{1} << 63;

}  // namespace

TEST_F(PlayerGroups, hold_each_player_once) {
    const auto group = store->create_player_group("admins", "ours");
    add_player("anna", 0);
    const auto bert = store->upsert_player_group_member(group, "bert", highest, "");
    const auto anna = store->upsert_player_group_member(group, "anna", 2, "old");
    store->upsert_player_group_member(group, "carl", 2, "");
    EXPECT_EQ(store->upsert_player_group_member(group, "anna", 4, "new"), anna);

    const auto members = store->list_player_group_members(group);
    ASSERT_EQ(members.size(), 3u);
    EXPECT_EQ(members[0].client_name, "anna");
    EXPECT_EQ(members[0].group_bits, 4u);
    EXPECT_EQ(members[0].note, "new");
    EXPECT_EQ(members[1].id, bert);
    EXPECT_FALSE(members[1].client_name);
    EXPECT_EQ(found(store->get_player_group_member(group, "bert")).group_bits, highest);

    store->delete_player_group_member(group, "bert");
    EXPECT_FALSE(store->get_player_group_member(group, "bert"));
    EXPECT_THROW(store->upsert_player_group_member(4711, "anna", 2, ""), StorageError);
    EXPECT_THROW(store->create_player_group("admins", ""), StorageError);
    store->update_player_group(group, "friends", "theirs");
    EXPECT_EQ(found(store->get_player_group(group)).description, "theirs");
    store->delete_player_group(group);
    EXPECT_THAT(store->list_player_group_members(group), IsEmpty());
}

TEST_F(PlayerGroups, belong_to_servers_in_their_order) {
    const auto server = add_server();
    const auto a = store->create_player_group("a", "");
    const auto b = store->create_player_group("b", "");
    store->set_server_player_groups(server, {b, a});
    EXPECT_THAT(group_names(server), ElementsAre("b", "a"));

    EXPECT_THROW(store->set_server_player_groups(server, {a, 4711}), StorageError);
    EXPECT_THAT(group_names(server), ElementsAre("b", "a"));
    store->set_server_player_groups(server, {});
    EXPECT_THAT(group_names(server), IsEmpty());
}

TEST_F(PlayerGroups, give_the_highest_rights_that_a_player_has) {
    const auto server = add_server();
    const auto first = store->create_player_group("first", "");
    const auto second = store->create_player_group("second", "");
    const auto unused = store->create_player_group("unused", "");
    store->set_server_player_groups(server, {first, second});
    add_player("equal", 40);
    add_player("higher", 40);
    add_player("own", highest);
    add_player("without", 0);
    for (const auto& [group, guid, bits] :
         std::vector<std::tuple<Storage::Id, const char*, std::uint64_t>>{{first, "equal", 40},
                                                                          {second, "higher", 80},
                                                                          {second, "own", 80},
                                                                          {second, "two", 8},
                                                                          {first, "two", 8},
                                                                          {first, "zero", 0},
                                                                          {unused, "nobody", 99}}) {
        store->upsert_player_group_member(group, guid, bits, "");
    }

    std::vector<std::string> users;
    for (const EffectiveUser& user : store->get_effective_users(server)) {
        users.push_back(fmt::format("{} {} {} {}", user.client_guid, user.client_name.value_or("-"),
                                    user.group_bits, user.source));
    }
    EXPECT_THAT(users, ElementsAre("equal equal 40 Local", "higher higher 80 second",
                                   fmt::format("own own {} Local", highest), "two - 8 first",
                                   "zero - 0 first"));
    EXPECT_EQ(store->get_effective_permission_for_guid(server, "two"), 8u);
    EXPECT_FALSE(store->get_effective_permission_for_guid(server, "nobody"));
}

TEST_F(PlayerGroups, are_listed_with_higher_rights_that_the_server_itself_gave) {
    const auto server = add_server();
    add_player("lower here", 64);
    add_player("equal", 64);
    add_player("higher here", 64);
    store->save_pushed_players(server, {{.guid = "lower here", .name = "", .group_bits = 2},
                                        {.guid = "equal", .name = "", .group_bits = 64},
                                        {.guid = "higher here", .name = "", .group_bits = highest},
                                        {.guid = "only here", .name = "", .group_bits = 2},
                                        {.guid = "demoted here", .name = "", .group_bits = 2}});
    store->save_pushed_players(server, {{.guid = "demoted here", .name = "", .group_bits = 0}});
    store->record_server_client(server, "only here", {}, {}, {});
    const auto users_of = [&](Storage::Id id) {
        std::vector<std::string> users;
        for (const KnownUser& user : store->get_server_known_users(id)) {
            users.push_back(
                fmt::format("{} {} {}", user.client_guid, user.group_bits, user.source));
        }
        return users;
    };
    EXPECT_THAT(
        users_of(server),
        UnorderedElementsAre("lower here 64 Local", "equal 64 Local", "only here 2 Server",
                             fmt::format("higher here {} Server", highest), "demoted here 0 Seen"));
    EXPECT_THAT(
        users_of(add_server()),
        UnorderedElementsAre("lower here 64 Local", "equal 64 Local", "higher here 64 Local"));
}

TEST_F(PlayerGroups, show_who_may_be_evading_a_ban) {
    const auto server = add_server();
    const auto banned = add_player("banned", 0, "10.0.0.1", "account");
    store->save_alias(banned, " The Hammer ");
    Penalty ban;
    ban.penalty_type = PenaltyType::TempBan;
    ban.client_id = banned;
    ban.time_expire = now() + 1h;
    store->save_penalty(ban);
    ban.client_id = add_player("free again", 0, "10.0.0.9");
    ban.time_expire = now() - 1h;
    store->save_penalty(ban);

    add_player("admin", 64);
    add_player("never here", 0);
    const auto see = [&](const char* guid, const char* name, const char* ip, const char* auth) {
        store->record_server_client(server, guid, name, ip, auth);
    };
    see("banned", "banned", "10.0.0.1", "account");
    see("alt", "the HAMMER", "10.0.0.1", "account");
    see("neighbour", "nice", "10.0.0.1", "");
    see("other", "harmless", "10.0.0.9", "");
    store->record_server_client(server, "other", {}, {}, "late");

    std::vector<std::string> users;
    for (const KnownUser& user : store->get_server_known_users(server)) {
        users.push_back(fmt::format("{} {} {}{}{}", user.client_name.value_or("-"), user.source,
                                    user.auth.value_or("-"), user.banned ? " banned" : "",
                                    fmt::format(" {}", fmt::join(user.evasion, "+"))));
    }
    EXPECT_THAT(users, ElementsAre("banned Seen account banned ", "nice Seen - ip",
                                   "the HAMMER Seen account auth+ip+alias", "admin Local - ",
                                   "harmless Seen late "));
}

}  // namespace qv
