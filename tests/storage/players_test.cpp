#include <gmock/gmock.h>

#include "core/level.h"
#include "every_store.h"

namespace qv {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

const Time visit = from_unix_seconds(1'750'000'000);

}  // namespace

TEST_P(EveryStore, KeepsAWholePlayer) {
    Client player("0123456789ABCDEF", "Ünal ^1red");
    player.pbid = "pb";
    player.ip = "2001:db8::1";
    player.greeting = "hi";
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
    EXPECT_EQ(stored.greeting, "hi");
    EXPECT_EQ(stored.login, "unal");
    EXPECT_EQ(stored.password, "$2b$hash");
    EXPECT_EQ(stored.auth, "unal");
    EXPECT_EQ(stored.group_bits, player.group_bits);
    EXPECT_FALSE(stored.auto_login);
    EXPECT_EQ(stored.last_visit, visit);
    EXPECT_EQ(unix_seconds(stored.time_add), unix_seconds(stored.time_edit));
    EXPECT_FALSE(stored.mask_level);
    EXPECT_EQ(stored.fleet_bits, 0u);
    EXPECT_EQ(found(store->get_client(id)).guid, "0123456789ABCDEF");
}

TEST_P(EveryStore, HasNothingForAnUnknownPlayer) {
    EXPECT_FALSE(store->get_client(1));
    EXPECT_FALSE(store->get_client_by_guid("nobody"));
    EXPECT_THROW(found(store->get_client(1)), StorageError);
}

TEST_P(EveryStore, RefusesASecondPlayerWithTheSameGuid) {
    add_player("twin");
    EXPECT_THROW(add_player("twin"), StorageError);
}

TEST_P(EveryStore, ASightingLeavesWhatOthersChanged) {
    const auto id = add_player("anna");
    Client live = found(store->get_client(id));
    store->set_client_group_bits(id, 64);
    store->set_client_greeting(id, "welcome back");
    store->set_client_login(id, "anna", "hash");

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

TEST_P(EveryStore, SavingAStoredPlayerKeepsGuidAndName) {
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

}  // namespace qv
