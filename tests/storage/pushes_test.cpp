#include <gmock/gmock.h>

#include <thread>
#include <vector>

#include "every_store.h"
#include "model/fleet.h"
#include "model/level.h"
#include "model/player_groups.h"
#include "model/pushed.h"

namespace qv {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

TEST_P(EveryStore, a_changed_push_raises_rights_and_lowers_only_those_that_its_server_gave) {
    const Storage::Id id = add_player("Ann");
    struct Step {
        std::optional<std::uint64_t> set_on_master;
        Storage::Id server;
        std::uint64_t pushed;
        std::uint64_t stored;
    };
    constexpr std::uint64_t top = std::uint64_t{1} << 63;
    for (const Step& step :
         std::vector<Step>{{16, 1, 2, 16},   // a first push does not lower
                           {{}, 2, 32, 32},  // but raises
                           {8, 2, 32, 8},    // a repeated push changes nothing
                           {{}, 1, 2, 8},
                           {{}, 1, 4, 8},  // nor does it lower what it did not give
                           {{}, 1, 0, 8},
                           {{}, 1, 16, 16},
                           {{}, 2, 2, 16},
                           {{}, 1, 0, 0},  // it lowers its own value
                           {{}, 3, top, top},
                           {{}, 4, 128, top},
                           {1, 3, top, 1}}) {
        if (step.set_on_master) store->set_client_group_bits(id, *step.set_on_master);
        EXPECT_THAT(
            store->save_pushed_players(
                step.server, {{.guid = "GUID-Ann", .name = "Ann", .group_bits = step.pushed}}),
            IsEmpty());
        EXPECT_EQ(found(store->get_client(id)).group_bits, step.stored) << step.pushed;
    }
}

TEST_P(EveryStore, rights_pushed_by_one_server_are_effective_on_the_others) {
    const std::uint64_t owner = bits_of_level(level::owner);
    store->save_pushed_players(1, {{.guid = "OWNER", .name = "Ann", .group_bits = owner},
                                   {.guid = "GUEST", .name = "Bob", .group_bits = 0}});
    const auto users = store->get_effective_users(2);
    ASSERT_THAT(users, SizeIs(1));
    EXPECT_EQ(users[0].client_guid, "OWNER");
    EXPECT_EQ(users[0].group_bits, owner);
}

TEST_P(EveryStore, a_pushed_player_keeps_the_fields_that_the_push_omits) {
    store->save_pushed_players(1, {{"G", "Ann", "192.0.2.1", "ann"}});
    store->save_pushed_players(1, {{"G", "Anna", "192.0.2.2:27960", ""}});
    const Client client = found(store->get_client_by_guid("G"));
    EXPECT_EQ(client.name, "Anna");
    EXPECT_EQ(client.ip, "192.0.2.1");
    EXPECT_EQ(client.auth, "ann");
}

TEST_P(EveryStore, a_push_of_rights_alone_keeps_the_name_and_is_no_sighting) {
    const Storage::Id server = store->save_server({});
    store->save_pushed_players(server, {{"G", "Ann", "192.0.2.1", "ann", 64}});
    store->save_pushed_players(server, {{.guid = "G", .name = "", .group_bits = 0}});
    const Client client = found(store->get_client_by_guid("G"));
    EXPECT_EQ(std::tie(client.name, client.ip, client.group_bits),
              std::tuple("Ann", "192.0.2.1", 0U));
    for (const KnownUser& user : store->get_server_known_users(server)) {
        EXPECT_EQ(user.client_name, "Ann");
    }
}

TEST_P(EveryStore, rights_that_change_during_a_push_stay_unpushed) {
    const Storage::Id ann = add_player("Ann");
    add_player("Cid");
    store->set_unpushed_group_bits(ann, 64);
    store->set_unpushed_group_bits(add_player("Bob"), std::uint64_t{1} << 63);
    const auto in_flight = store->get_unpushed_rights();
    EXPECT_THAT(in_flight, SizeIs(2));

    store->set_unpushed_group_bits(ann, 0);
    store->mark_rights_pushed(in_flight);
    const auto left = store->get_unpushed_rights();
    ASSERT_THAT(left, SizeIs(1));
    EXPECT_EQ(std::tie(left[0].guid, left[0].group_bits), std::tuple("GUID-Ann", 0U));
}

TEST_P(EveryStore, a_refused_chat_line_does_not_undo_its_batch) {
    const auto line = [](const char* text, std::optional<std::string> guid) {
        return PushedChatLine{{.client_id = 999,
                               .client_name = "Ann",
                               .channel = "all",
                               .message = text,
                               .server_id = {}},
                              std::move(guid)};
    };
    EXPECT_THAT(
        store->save_pushed_chat({line("one", "G"), line("no player", {}), line("two", "G")}),
        SizeIs(1));
    const auto id = found(store->get_client_by_guid("G")).id;
    EXPECT_THAT(store->search_chat_messages({}, id, 10, {}), SizeIs(2));
}

TEST_P(EveryStore, chat_lines_that_are_pushed_again_are_stored_once) {
    const Storage::Id alpha = store->save_server({});
    const Storage::Id beta = store->save_server({});
    struct Step {
        Storage::Id server;
        std::vector<int> milliseconds;  // of each line
        std::size_t stored;
    };
    for (const Step& step : std::vector<Step>{{alpha, {5, 6}, 2},
                                              {alpha, {5, 6}, 2},     // the same push
                                              {alpha, {5, 6, 7}, 3},  // with a newer line
                                              {beta, {7}, 4},         // another server
                                              {alpha, {1, 2}, 6},     // the clock was set back
                                              {alpha, {1000}, 7},     // whole seconds may be equal
                                              {alpha, {1000}, 8}}) {
        std::vector<PushedChatLine> lines;
        for (const int offset : step.milliseconds) {
            const Time at = from_unix_seconds(1'750'000'000) + std::chrono::milliseconds(offset);
            lines.push_back({{.client_name = "Ann",
                              .channel = "all",
                              .message = "gg",
                              .time_add = at,
                              .server_id = step.server},
                             "G"});
        }
        EXPECT_THAT(store->save_pushed_chat(lines), IsEmpty());
        EXPECT_THAT(store->get_chat_messages(100, {}), SizeIs(step.stored));
    }
}

TEST_P(EveryStore, concurrent_pushes_of_new_guids_make_one_row_each_and_lose_nothing) {
    constexpr int servers = 4;
    constexpr int players = 10;
    const auto push = [&](Storage::Id server) {
        for (int i = 0; i < players; ++i) {
            const std::string guid = std::to_string(i);
            EXPECT_THAT(store->save_pushed_players(server, {{guid, "Ann"}}), IsEmpty());
            EXPECT_THAT(store->save_pushed_chat({{{}, "chat-" + guid}}), IsEmpty());
        }
    };
    {
        std::vector<std::jthread> threads;
        for (int server = 1; server <= servers; ++server) threads.emplace_back(push, server);
    }
    EXPECT_EQ(store->list_clients(1, 0, {}, "id", "asc").total, 2 * players);
    EXPECT_THAT(store->get_chat_messages(1000, {}), SizeIs(servers * players));
}

}  // namespace
}  // namespace qv
