#include "mapscan/remote_scan.h"

#include <gtest/gtest.h>

#include "model/fleet.h"
#include "model/maps.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "sync/master/master.h"

namespace qv::mapscan {
namespace {

using namespace std::chrono_literals;

class RemoteScan : public testing::Test {
protected:
    Storage::Id add_server(const std::string& status = "online") {
        GameServer server;
        server.status = status;
        return storage->save_server(server);
    }

    void wait_for_request(Storage::Id id) {
        EXPECT_TRUE(test::eventually([&] { return master.bot_requests.queued(id) > 0; }));
    }

    // Plays the server's bot for one request.
    std::jthread answer(Storage::Id id, const sync::ClientResponse& response) {
        return std::jthread([=, this] {
            wait_for_request(id);
            for (const auto& entry : master.bot_requests.take(id)) {
                master.bot_requests.answer(entry.id, response);
            }
        });
    }

    const std::unique_ptr<Storage> storage = create_storage("sqlite://:memory:");
    sync::Master master{*storage};
    const sync::response::MapList maps{{"ut4_casa", "ut4_abbey"}};
};

TEST_F(RemoteScan, a_failed_scan_is_recorded_and_keeps_the_maps) {
    const auto id = add_server();
    const auto scan_error = [&](std::chrono::nanoseconds timeout) {
        EXPECT_THROW(scan_remote_server(master, id, {}, timeout), ScanError);
        return found(storage->get_server_map_scan(id)).last_scan_error.value_or("");
    };
    std::jthread bot = answer(id, maps);
    EXPECT_EQ(scan_remote_server(master, id), 2);

    bot = answer(id, sync::response::Error{"no reply"});
    EXPECT_EQ(scan_error(60s), "no reply");
    bot = answer(id, sync::response::Ok{});
    EXPECT_TRUE(scan_error(60s).starts_with("Unexpected response: Ok"));
    EXPECT_EQ(scan_error(10ms), "Request timed out waiting for client response");
    EXPECT_EQ(storage->list_server_maps(id).size(), 2u);
}

TEST_F(RemoteScan, the_periodic_pass_skips_offline_and_recently_scanned_servers) {
    const auto offline = add_server("offline");
    const auto recent = add_server();
    const auto failing = add_server();
    const auto failed = add_server();
    const auto due = add_server();
    storage->record_server_map_scan(recent, true, {}, 7, now() - 5s);
    storage->record_server_map_scan(failed, false, "no reply", 0, now() - 5s);
    storage->record_server_map_scan(due, true, {}, 7, now() - 61s);

    const std::jthread first = answer(failing, sync::response::Error{"no reply"});
    const std::jthread second = answer(failed, maps);
    const std::jthread third = answer(due, maps);
    scan_online_servers(master, 60s);
    EXPECT_FALSE(storage->get_server_map_scan(offline));
    EXPECT_EQ(found(storage->get_server_map_scan(recent)).map_count, 7);
    EXPECT_EQ(found(storage->get_server_map_scan(failed)).map_count, 2);
    EXPECT_EQ(found(storage->get_server_map_scan(due)).map_count, 2);
}

TEST_F(RemoteScan, a_silent_bot_delays_neither_other_scans_nor_the_shutdown) {
    const auto silent = add_server();
    const auto healthy = add_server();
    {
        OnConnectScanner scanner(master, 1ms);
        for (const auto id : {silent, silent, healthy}) scanner.scan_on_connect(id);
        const std::jthread bot = answer(healthy, maps);
        EXPECT_TRUE(test::eventually([&] { return storage->get_server_map_scan(healthy); }));
        wait_for_request(silent);
        EXPECT_EQ(master.bot_requests.queued(silent), 1u);
    }
    EXPECT_FALSE(storage->get_server_map_scan(silent));
}

}  // namespace
}  // namespace qv::mapscan
