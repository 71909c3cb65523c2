#include <gmock/gmock.h>

#include <thread>
#include <vector>

#include "every_store.h"
#include "model/fleet.h"

namespace qv {

using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

GameServer server(const char* name) {
    GameServer server;
    server.name = name;
    server.address = "10.0.0.1";
    server.port = 65535;
    return server;
}

Hub hub(const char* name) {
    Hub hub;
    hub.name = name;
    return hub;
}

}  // namespace

TEST_P(EveryStore, stores_a_game_server) {
    GameServer saved = server("one");
    saved.config_json = R"({"a":"\\ 'x'"})";
    saved.config_version = 7;
    saved.cert_fingerprint = "ab:cd";
    saved.last_seen = monday;
    saved.update_enabled = false;
    saved.update_interval = 60;
    saved.slug = "one";
    saved.id = store->save_server(saved);

    const GameServer stored = found(store->get_server_by_fingerprint("ab:cd"));
    EXPECT_EQ(stored.id, saved.id);
    EXPECT_EQ(stored.port, 65535);
    EXPECT_EQ(stored.status, "offline");
    EXPECT_EQ(stored.config_json, saved.config_json);
    EXPECT_EQ(stored.config_version, 7);
    EXPECT_EQ(stored.last_seen, monday);
    EXPECT_FALSE(stored.update_enabled);
    EXPECT_EQ(stored.update_interval, 60u);
    EXPECT_EQ(stored.update_channel, "beta");
    EXPECT_EQ(stored.slug, "one");
    EXPECT_FALSE(stored.hub_id);
    EXPECT_FALSE(store->get_server(4711));
}

TEST_P(EveryStore, going_offline_preserves_last_seen) {
    GameServer saved = server("one");
    saved.last_seen = monday;
    const auto id = store->save_server(saved);
    store->update_server_status(id, "offline", {}, 0, 0);
    EXPECT_EQ(found(store->get_server(id)).last_seen, monday);

    store->update_server_status(id, "online", "ut4_abbey", 3, 16);
    const GameServer online = found(store->get_server(id));
    EXPECT_GT(online.last_seen, monday);
    EXPECT_EQ(online.current_map, "ut4_abbey");
    EXPECT_EQ(online.player_count, 3u);
    EXPECT_EQ(online.max_clients, 16u);
}

// Each thread changes a different field; no update may be lost.
TEST_P(EveryStore, loses_no_concurrent_update) {
    const auto id = store->save_server(server("one"));
    const auto hub_id = store->save_hub(hub("hub"));
    constexpr int rounds = 25;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                for (int round = 0; round < rounds; ++round) {
                    store->change_server(id, [](GameServer& server) { ++server.config_version; });
                    store->change_hub(hub_id, [](Hub& hub) { ++hub.update_interval; });
                }
            });
        }
        for (int round = 0; round < rounds; ++round) {
            store->set_server_update_channel(id, std::to_string(round));
        }
    }
    const GameServer stored = found(store->get_server(id));
    EXPECT_EQ(stored.config_version, 4 * rounds);
    EXPECT_EQ(stored.update_channel, std::to_string(rounds - 1));
    EXPECT_EQ(found(store->get_hub(hub_id)).update_interval, 3600u + 4 * rounds);
    EXPECT_FALSE(store->change_server(4711, [](GameServer&) { FAIL(); }));
}

TEST_P(EveryStore, deleting_a_hub_keeps_its_servers) {
    Hub saved = hub("hub");
    saved.cert_fingerprint = "ab:cd";
    saved.hub_version = "2.0.0";
    saved.id = store->save_hub(saved);
    EXPECT_THROW(store->save_hub([&] {
        Hub twin = saved;
        twin.id = 0;
        return twin;
    }()),
                 StorageError);
    GameServer managed = server("managed");
    managed.hub_id = saved.id;
    managed.id = store->save_server(managed);
    store->save_server(server("free"));
    HubHostInfo info;
    info.hub_id = saved.id;
    info.hostname = "host";
    info.total_ram_bytes = 64'000'000'000;
    info.urt_installs_json = "[]";
    store->upsert_host_info(info);
    info.hostname = "renamed";
    store->upsert_host_info(info);

    EXPECT_EQ(found(store->get_hub_by_fingerprint("ab:cd")).hub_version, "2.0.0");
    EXPECT_EQ(found(store->get_host_info(saved.id)).hostname, "renamed");
    EXPECT_EQ(found(store->get_host_info(saved.id)).total_ram_bytes, 64'000'000'000u);
    ASSERT_THAT(store->list_clients_for_hub(saved.id), SizeIs(1));

    store->delete_hub(saved.id);
    EXPECT_THAT(store->get_hubs(), IsEmpty());
    EXPECT_FALSE(store->get_host_info(saved.id));
    EXPECT_FALSE(found(store->get_server(managed.id)).hub_id);
}

TEST_P(EveryStore, stores_host_metrics_in_order) {
    const auto id = store->save_hub(hub("hub"));
    for (const auto offset : {2s, 0s, 1s}) {
        HubMetricSample sample;
        sample.hub_id = id;
        sample.ts = monday + offset;
        sample.cpu_pct = 12.5;
        sample.uptime_s = static_cast<std::uint64_t>(offset.count());
        store->record_host_metric(sample);
    }
    const auto samples = store->get_host_metrics(id, monday + 1s);
    ASSERT_THAT(samples, SizeIs(2));
    EXPECT_EQ(samples[0].ts, monday + 1s);
    EXPECT_EQ(samples[0].cpu_pct, 12.5f);
    EXPECT_EQ(samples[1].uptime_s, 2u);
    EXPECT_EQ(store->prune_host_metrics(monday + 2s), 2u);
    EXPECT_THAT(store->get_host_metrics(id, monday), SizeIs(1));
}

TEST_P(EveryStore, queues_unsent_items) {
    std::vector<Storage::Id> ids;
    for (const char* payload : {"1", "2", "3"}) {
        ids.push_back(store->enqueue_sync("event", {}, "create", payload, 5));
    }
    store->mark_synced({});
    store->mark_synced({ids[0]});
    store->retry_sync(ids[1]);
    store->retry_sync(ids[1]);

    const auto waiting = store->dequeue_sync(1);
    ASSERT_THAT(waiting, SizeIs(1));
    EXPECT_EQ(waiting[0].payload, "2");
    EXPECT_EQ(waiting[0].retry_count, 2);
    EXPECT_EQ(waiting[0].server_id, 5);
    EXPECT_FALSE(waiting[0].entity_id);
    EXPECT_FALSE(waiting[0].synced_at);
    EXPECT_THAT(store->dequeue_sync(-1), SizeIs(2));
    EXPECT_THAT(store->dequeue_sync(0), IsEmpty());
    EXPECT_THAT(store->dequeue_sync(-1, 6), IsEmpty());
    store->enqueue_sync("event", {}, "create", "of any server", {});
    EXPECT_THAT(store->dequeue_sync(-1, 5), SizeIs(3));
    EXPECT_THAT(store->dequeue_sync(-1, 6), SizeIs(1));

    EXPECT_EQ(store->prune_synced(1), 0u);
    std::this_thread::sleep_for(1100ms);  // times are kept to the second
    EXPECT_EQ(store->prune_synced(0), 1u);
    EXPECT_THAT(store->dequeue_sync(9), SizeIs(3));
}

}  // namespace qv
