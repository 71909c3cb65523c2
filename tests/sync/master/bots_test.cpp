#include <set>

#include "core/event.h"
#include "fixture.h"
#include "model/chat.h"
#include "model/player_groups.h"
#include "storage/sqlite/connection.h"
#include "support/temp_dir.h"
#include "sync/master/maintenance.h"
#include "sync/master/server_config.h"

namespace qv::sync {
namespace {

using testing::HasSubstr;
using testing::SizeIs;
using testing::ThrowsMessage;
using Bots = MasterTest;

PenaltySync penalty_of(Storage::Id server_id, std::optional<std::int64_t> duration = {}) {
    return {.penalty_type = "TempBan",
            .client_guid = "G",
            .client_name = "Ann",
            .reason = "camping",
            .duration = duration,
            .server_id = server_id,
            .timestamp = from_unix_seconds(1'750'000'000)};
}

TEST_F(Bots, malformed_requests_are_refused_before_the_handler) {
    for (const auto& [method, path, body, status] :
         std::vector<std::tuple<std::string, std::string, std::string, int>>{
             {"GET", "/register", "", 405},
             {"POST", "/nothing", "", 404},
             {"GET", "/config/abc", "", 400},
             {"GET", "/config/7", "", 404},
             {"POST", "/register", "{", 400},
             {"POST", "/register", "{}", 422}}) {
        EXPECT_EQ(call("A", method, path, body).status, status) << method << path;
    }
}

TEST_F(Bots, a_second_registration_keeps_the_row_and_its_known_address) {
    const auto id = register_bot("A");
    storage->set_server_update_channel(id, "dev");
    EXPECT_EQ(post("A", "/register", RegisterRequest{"renamed", "0.0.0.0", 0, "A"}).status, 200);
    EXPECT_THAT(storage->get_servers(), SizeIs(1));
    const GameServer row = server(id);
    EXPECT_EQ(std::tie(row.name, row.address, row.port, row.update_channel),
              std::tuple("renamed", "192.0.2.1", 27960, "dev"));
}

TEST_F(Bots, concurrent_first_registrations_make_one_row) {
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([&] {
                for (int bot = 0; bot < 10; ++bot) register_bot(std::to_string(bot));
            });
        }
    }
    EXPECT_THAT(storage->get_servers(), SizeIs(10));
}

TEST_F(Bots, another_certificate_is_refused_on_every_route_and_takes_nothing) {
    const auto id = register_bot("A");
    register_bot("B");
    const auto answer = ask_bot(id);

    for (const net::Response& response :
         {post("B", "/register", RegisterRequest{"thief", "", 0, "A"}),
          post("B", "/heartbeat", HeartbeatRequest{id, "offline"}),
          post("B", "/events", EventBatch{id, {}}), post("B", "/players", PlayerSyncBatch{id, {}}),
          post("B", "/penalties", penalty_of(id)), call("B", "GET", "/config/1"),
          call("B", "PUT", "/config/1", record::to_json(ConfigSync{id, "{}", 9})),
          call("B", "GET", "/requests/1")}) {
        EXPECT_EQ(response.status, 403);
        EXPECT_EQ(response.body, "");
    }
    EXPECT_THAT(log.text(), testing::ContainsRegex("WARN.*server 1 has another certificate"));
    EXPECT_EQ(server(id).status, "online");
    EXPECT_EQ(server(id).config_version, 0);

    const auto polled =
        record::from_json<PendingRequestsResponse>(call("A", "GET", "/requests/1").body);
    ASSERT_THAT(polled.requests, SizeIs(1));
    const ClientResponseSubmission submission{polled.requests[0].request_id,
                                              response::MapList{{"ut4_casa"}}};
    EXPECT_EQ(post("B", "/responses", submission).status, 403);
    EXPECT_EQ(post("A", "/responses", submission).status, 200);
    EXPECT_EQ(std::get<response::MapList>(answer.get()).maps.at(0), "ut4_casa");
    EXPECT_EQ(post("A", "/responses", submission).status, 404);
}

// A full parse would answer these bodies with 422.
TEST_F(Bots, another_certificate_is_refused_before_the_rest_of_its_body_is_parsed) {
    ask_bot(register_bot("A"));
    const std::string request_id = master.bot_requests.take(1).at(0).id;
    const std::string action_id =
        master.enqueue_hub_action(register_hub("H"), hub_action::Restart{});
    for (const auto& [path, key, id] : std::vector<std::tuple<std::string, std::string, Json>>{
             {"/events", "server_id", 1},
             {"/players", "server_id", 1},
             {"/responses", "request_id", request_id},
             {"/hub/heartbeat", "hub_id", 1},
             {"/hub/responses", "action_id", action_id}}) {
        EXPECT_EQ(post("B", path, Json{{key, id}}).status, 403) << path;
        EXPECT_EQ(post("B", path, Json::array({id, 5})).status, 403) << path;
    }
}

TEST_F(Bots, a_timeout_withdraws_only_its_own_request) {
    ask_bot(7);
    EXPECT_THAT([&] { master.send_request_to_server(7, request::GetPlayers{}, 10ms); },
                ThrowsMessage<NoAnswer>("Request timed out waiting for client response"));
    const auto left = master.bot_requests.take(7);
    ASSERT_THAT(left, SizeIs(1));
    EXPECT_TRUE(std::holds_alternative<request::ListMaps>(left[0].request));
    EXPECT_EQ(call("A", "GET", "/requests/7").body, R"({"requests":[]})");
}

TEST_F(Bots, a_heartbeat_stores_the_status_and_returns_the_rights) {
    const auto id = register_bot("A");
    storage->set_client_group_bits(storage->ensure_client("ADMIN", "Ann"), 64);
    const std::uint64_t highest = std::uint64_t{1} << 63;
    post("A", "/players",
         PlayerSyncBatch{id, {{"ADMIN", "Ann", {}, highest}, {"GUEST", "Bob", {}, highest}}});
    const auto answer = record::from_json<HeartbeatResponse>(
        post("A", "/heartbeat", HeartbeatRequest{id, "degraded", "casa", UINT32_MAX, 16, {}, "2.1"})
            .body);
    EXPECT_EQ(record::to_json(answer.effective_permissions),
              R"([{"guid":"ADMIN","group_bits":64}])");
    EXPECT_EQ(server(id).status, "degraded");
    EXPECT_EQ(server(id).player_count, INT32_MAX);

    storage->set_server_update_interval(id, -1);
    EXPECT_THAT(post("A", "/heartbeat", HeartbeatRequest{id, "online"}).body,
                HasSubstr(R"("update_interval":0,)"));
    EXPECT_EQ(master.client_versions.get(id).value().version, "2.1");
    EXPECT_THAT(
        post("A", "/heartbeat", HeartbeatRequest{99, "online", {}, 0, 0, "b", "2.1"}).body,
        testing::AllOf(HasSubstr(R"("ok":true)"), testing::Not(HasSubstr("update_channel"))));
    EXPECT_FALSE(master.client_versions.get(99));
}

TEST_F(Bots, a_registration_reports_a_saved_configuration_until_the_bot_has_learnt_of_it) {
    const auto id = register_bot("A");
    const auto register_again = [&] {
        return post("A", "/register", RegisterRequest{"bot", "", 0, "A"}).body;
    };
    persist_server_config(*storage, &master, id, {});
    EXPECT_EQ(register_again(), R"({"server_id":1,"config_version":1,"config_pending":true})");
    EXPECT_EQ(register_again(), R"({"server_id":1,"config_version":1})");

    persist_server_config(*storage, &master, id, {});
    call("A", "GET", "/config/1");
    EXPECT_EQ(register_again(), R"({"server_id":1,"config_version":2})");
}

TEST_F(Bots, oversized_texts_are_skipped_with_one_warning_per_push) {
    const auto id = register_bot("A");
    const std::string longest(4096, 'x');
    const std::string too_long = longest + 'x';
    PlayerSyncBatch batch{id, {{too_long, "Ann", {}, 64}, {"G", too_long, {}, 64}}};
    batch.players.push_back({.guid = "G", .name = "Ann", .ip = too_long});
    batch.players.push_back({.guid = "G", .name = "Ann", .auth = too_long});
    batch.players.push_back({longest, longest, longest, 64, {}, longest});
    for (int i = 0; i < 300; ++i) batch.players.push_back({std::to_string(i), "Bob"});
    EXPECT_EQ(post("A", "/players", batch).status, 200);
    EXPECT_EQ(storage->list_clients(1, 0, {}, "id", "asc").total, 256);

    EventBatch events{id, {}};
    for (const auto& [guid, name, text] : {std::tuple(too_long, longest, longest),
                                           {longest, too_long, longest},
                                           {longest, longest, too_long},
                                           {longest, longest, longest}}) {
        const Json data = {{"Text", text}, {"guid", guid}, {"name", name}};
        events.events.push_back({"9", now(), 1, {}, data});
    }
    EXPECT_EQ(post("A", "/events", events).status, 200);
    EXPECT_THAT(storage->get_chat_messages(10, {}), SizeIs(1));
    EXPECT_THAT(log.text(), testing::ContainsRegex("WARN[^\n]*Skipping pushed players[^\n]*=49"));
    EXPECT_THAT(log.text(), testing::ContainsRegex("WARN[^\n]*Skipping chat[^\n]*=3"));

    PenaltySync penalty = penalty_of(id);
    penalty.reason = too_long;
    EXPECT_EQ(post("A", "/penalties", penalty).status, 200);
    EXPECT_THAT(storage->get_penalties_by_server(id, 10), SizeIs(0));
    EXPECT_EQ(post("A", "/heartbeat", HeartbeatRequest{id, "online", too_long}).status, 200);
    EXPECT_EQ(server(id).current_map, std::nullopt);
}

TEST_F(Bots, nothing_is_stored_for_a_server_that_does_not_exist) {
    EXPECT_EQ(post("A", "/players", PlayerSyncBatch{1, {{"G", "Ann", {}, 64}}}).status, 200);
    EXPECT_EQ(post("A", "/penalties", penalty_of(1)).status, 200);
    EXPECT_EQ(storage->list_clients(1, 0, {}, "id", "asc").total, 0);
    EXPECT_THAT(storage->get_server_known_users(register_bot("B")), SizeIs(0));
}

TEST_F(Bots, chat_belongs_to_the_guid_and_keeps_its_server_and_time) {
    const auto id = register_bot("A");
    const auto other = storage->ensure_client("OTHER", "Other");
    const Time at = from_unix_seconds(1'750'000'000);
    post("A", "/events",
         EventBatch{id,
                    {{"9", at, other, {}, {{"Text", "gg"}, {"guid", "NEW"}, {"name", "Ann"}}},
                     {"9", at, other, {}, {{"Text", "nobody"}, {"guid", ""}}},
                     {"9", at, {}, {}, {{"Text", "no slot"}, {"guid", "NEW"}}},
                     {"chat", at, other, {}, {{"Text", 1}, {"message", "old bot"}}}}});

    const auto lines = storage->get_chat_messages_by_server(id, 10, {});
    ASSERT_THAT(lines, SizeIs(2));
    EXPECT_EQ(std::tie(lines[0].message, lines[0].client_id), std::tuple("old bot", other));
    EXPECT_EQ(std::tie(lines[1].message, lines[1].client_name, lines[1].time_add),
              std::tuple("gg", "Ann", at));
    EXPECT_EQ(lines[1].client_id, found(storage->get_client_by_guid("NEW")).id);
}

TEST_F(Bots, a_store_error_is_not_answered_as_no_rights_or_as_stored) {
    const test::TempDir directory;
    const std::string file = directory / "master.db";
    const auto damaged = create_storage("sqlite://" + file);
    Master damaged_master(*damaged);
    api.emplace(damaged_master, InternalApiOptions{});
    const auto id = register_bot("A");
    sql::SqliteConnection connection(file);
    connection.run_once("DROP TABLE server_player_groups");
    connection.run_once("DROP TABLE last_pushed_chat");
    connection.run_once("DROP TABLE server_clients");

    EXPECT_EQ(post("A", "/heartbeat", HeartbeatRequest{id, "online"}).status, 500);
    const EventBatch batch{id, {{"9", now(), 1, {}, {{"Text", "gg"}, {"guid", "G"}}}}};
    EXPECT_EQ(post("A", "/events", batch).status, 500);
    EXPECT_EQ(post("A", "/players", PlayerSyncBatch{id, {{"G", "Ann"}}}).status, 200)
        << "a connected player comes again with the next push";
    api.reset();
}

// Relies on being the first registry of this program, as a bot's is.
TEST_F(Bots, of_the_built_in_events_only_the_say_events_are_chat) {
    static const EventRegistry registry;
    EventBatch batch{register_bot("A"), {}};
    for (EventId type{1}; !registry.get_key(type).empty(); ++type.value) {
        const Json data = {{"Text", registry.get_key(type)}, {"guid", "G"}};
        batch.events.push_back({std::to_string(type.value), now(), 0, {}, data});
    }
    post("A", "/events", batch);

    std::set<std::string> stored;
    for (const ChatMessage& line : storage->get_chat_messages(100, {})) stored.insert(line.message);
    EXPECT_THAT(stored, testing::ElementsAre("EVT_CLIENT_PRIVATE_SAY", "EVT_CLIENT_SAY",
                                             "EVT_CLIENT_SQUAD_SAY", "EVT_CLIENT_TEAM_SAY"));
}

TEST_F(Bots, a_penalty_expires_after_its_duration_if_that_can_be_represented) {
    const auto id = register_bot("A");
    const Time at = penalty_of(id).timestamp;
    for (const auto& [duration, expiry] : std::map<std::int64_t, std::optional<Time>>{
             {3600, at + 1h}, {9'000'000'000, {}}, {INT64_MAX, {}}, {INT64_MIN, {}}}) {
        EXPECT_EQ(post("A", "/penalties", penalty_of(id, duration)).status, 200);
        const auto stored = storage->get_penalties_by_server(id, 10);
        const auto row = std::ranges::find(stored, std::optional(duration), &Penalty::duration);
        ASSERT_NE(row, stored.end());
        EXPECT_EQ(row->time_expire, expiry);
        EXPECT_EQ(row->penalty_type, PenaltyType::TempBan);
    }
}

TEST_F(Bots, no_configuration_save_is_lost_while_the_bot_registers_and_sends_heartbeats) {
    const auto id = register_bot("A");
    const std::jthread bot([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            post("A", "/heartbeat", HeartbeatRequest{register_bot("A"), "online"});
        }
    });
    const auto increment_port = [](GameServer& row) {
        ServerConfigPayload config = stored_config(row).value_or(ServerConfigPayload{});
        ++config.port;
        return config;
    };
    {
        std::vector<std::jthread> editors;
        for (int i = 0; i < 5; ++i) {
            editors.emplace_back([&] {
                for (int n = 0; n < 10; ++n)
                    change_server_config(*storage, &master, id, increment_port);
            });
        }
    }
    EXPECT_EQ(server(id).config_version, 50);
    EXPECT_EQ(stored_config(server(id)).value().port, 50);
    EXPECT_EQ(change_server_config(*storage, &master, id, [](GameServer&) { return std::nullopt; }),
              50);
    EXPECT_EQ(persist_server_config(*storage, nullptr, 99, {}), std::nullopt);
}

TEST_F(Bots, the_sweep_marks_silent_servers_offline_and_keeps_last_seen) {
    const auto id = register_bot("A");
    post("A", "/heartbeat", HeartbeatRequest{id, "online", "casa", 3, 16});
    const Time seen = server(id).last_seen.value();

    sweep_offline_servers(*storage, seen + 60s);
    EXPECT_EQ(server(id).status, "online");
    sweep_offline_servers(*storage, seen + 61s);
    const GameServer row = server(id);
    EXPECT_EQ(std::tie(row.status, row.player_count, row.current_map, row.last_seen),
              std::tuple("offline", 0u, std::nullopt, seen));
}

}  // namespace
}  // namespace qv::sync
