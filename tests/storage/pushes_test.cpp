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

TEST_P(EveryStore, pushed_rights_do_not_change_those_on_the_master) {
    store->set_client_group_bits(add_player("Ann"), bits_of_level(level::admin));
    for (const std::uint64_t pushed : {bits_of_level(level::owner), std::uint64_t{0}}) {
        EXPECT_THAT(store->save_pushed_players(
                        1, {{.guid = "GUID-Ann", .name = "Ann", .group_bits = pushed},
                            {.guid = "NEW", .name = "Bob", .group_bits = pushed}}),
                    IsEmpty());
        const auto users = store->get_effective_users(1);
        ASSERT_THAT(users, SizeIs(1));
        EXPECT_EQ(std::tie(users[0].client_guid, users[0].group_bits),
                  std::tuple("GUID-Ann", bits_of_level(level::admin)));
    }
}

TEST_P(EveryStore, a_pushed_player_keeps_the_fields_that_the_push_omits) {
    store->save_pushed_players(1, {{"G", "Ann", "192.0.2.1", "ann"}});
    store->save_pushed_players(1, {{"G", "Anna", "192.0.2.2:27960", ""}});
    const Client client = found(store->get_client_by_guid("G"));
    EXPECT_EQ(client.name, "Anna");
    EXPECT_EQ(client.ip, "192.0.2.1");
    EXPECT_EQ(client.auth, "ann");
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
