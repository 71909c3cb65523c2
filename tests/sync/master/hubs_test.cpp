#include "fixture.h"
#include "support/certificates.h"
#include "sync/master/maintenance.h"
#include "sync/master/server_config.h"
#include "sync/protocol/mint.h"

namespace qv::sync {
namespace {

using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;

class Hubs : public MasterTest {
protected:
    static HubHeartbeatRequest heartbeat_of(Storage::Id id) { return {id, {}, {}, {}, "2", "c"}; }

    std::vector<PendingHubActionItem> heartbeat(const std::string& certificate, Storage::Id id) {
        const auto response = post(certificate, "/hub/heartbeat", heartbeat_of(id));
        return record::from_json<HubHeartbeatResponse>(response.body).pending_actions;
    }

    static HubProgressEvent progress(const std::string& action_id) {
        return {action_id, 1, "download", "half", 50, now()};
    }

    void use_ca(const std::string& certificate, const std::string& key) {
        InternalApiOptions options;
        options.config.ca_cert = certificate;
        options.config.ca_key = key;
        api.emplace(master, options);
    }
};

TEST_F(Hubs, a_tracked_action_is_delivered_once_and_collects_progress_and_result) {
    const auto id = register_hub("H");
    const auto ticket = master.track_hub_action(id, hub_action::Restart{});
    const std::string action = ticket->id();
    EXPECT_EQ(heartbeat("H", id).at(0).action_id, action);

    EXPECT_EQ(post("H", "/hub/progress", progress(action)).status, 200);
    EXPECT_EQ(post("H", "/hub/responses", HubResponse{action, true, "done"}).status, 200);
    EXPECT_THAT(heartbeat("H", id), IsEmpty());
    EXPECT_EQ(ticket->wait(60s, {}).value().message, "done");
    const HubActionLog tracked = master.hub_action_logs.find(action).value();
    EXPECT_EQ(tracked.action_kind, "restart_hub");
    EXPECT_THAT(tracked.events, SizeIs(1));
    EXPECT_EQ(master.hub_versions.get(id).value().version, "2");
}

TEST_F(Hubs, the_progress_of_an_action_is_bounded) {
    const auto id = register_hub("H");
    const std::string action = master.enqueue_hub_action(id, hub_action::Restart{});
    const auto events = [&] { return master.hub_action_logs.find(action).value().events; };
    const std::string long_text(4097, 'x');
    post("H", "/hub/progress", HubProgressEvent{action, 1, long_text, "half", 50, now()});
    post("H", "/hub/progress", HubProgressEvent{action, 1, "download", long_text, 50, now()});
    EXPECT_THAT(events(), IsEmpty());

    for (int i = 0; i < 150; ++i) post("H", "/hub/progress", progress(action));
    EXPECT_THAT(events(), SizeIs(100));
}

TEST_F(Hubs, a_tracked_action_is_withdrawn_only_until_the_hub_has_fetched_it) {
    const auto id = register_hub("H");
    const auto fetched = master.track_hub_action(id, hub_action::Restart{});
    heartbeat("H", id);
    auto result =
        std::async(std::launch::async, [&] { return master.finish_hub_action(*fetched, 0ms, {}); });
    EXPECT_EQ(result.wait_for(10ms), std::future_status::timeout);
    post("H", "/hub/responses", HubResponse{fetched->id(), true, "done"});
    EXPECT_EQ(result.get().value().message, "done");

    const auto queued = master.track_hub_action(id, hub_action::Restart{});
    EXPECT_FALSE(master.finish_hub_action(*queued, 0ms, {}));
    EXPECT_THAT(heartbeat("H", id), IsEmpty());
    EXPECT_FALSE(master.hub_action_logs.find(queued->id()).value().result.value().ok);
}

TEST_F(Hubs, an_action_fails_when_its_hub_asks_for_more_without_a_result) {
    const auto id = register_hub("H");
    const auto result_of = [&](const std::string& action) {
        const auto result = master.hub_action_logs.find(action).value().result;
        return result ? fmt::format("{} {}", result->ok, result->message) : "none";
    };
    const auto lost = master.track_hub_action(id, hub_action::Restart{});
    const std::string answered = master.enqueue_hub_action(id, hub_action::GetHubVersion{});
    EXPECT_THAT(heartbeat("H", id), SizeIs(2));
    const std::string queued = master.enqueue_hub_action(id, hub_action::Restart{});
    post("H", "/hub/responses", HubResponse{answered, true, "2.0"});
    heartbeat("OTHER", register_hub("OTHER"));
    EXPECT_EQ(result_of(lost->id()), "none");

    EXPECT_THAT(heartbeat("H", id), SizeIs(1));
    EXPECT_THAT(result_of(lost->id()), StartsWith("false The hub was interrupted"));
    EXPECT_FALSE(lost->wait(60s, {}).value().ok);
    EXPECT_EQ(result_of(answered), "true 2.0");
    EXPECT_EQ(result_of(queued), "none");
}

TEST_F(Hubs, a_waiting_caller_gets_the_result_of_its_own_hub_or_a_timeout) {
    const auto id = register_hub("H");
    EXPECT_THROW(master.send_action_to_hub(id, hub_action::Restart{}, 10ms), NoAnswer);
    EXPECT_THAT(heartbeat("H", id), IsEmpty());

    auto result = std::async(std::launch::async, [&] {
        return master.send_action_to_hub(id, hub_action::GetHubVersion{}, 60s);
    });
    ASSERT_TRUE(test::eventually([&] { return master.hub_actions.queued(id) == 1; }));
    const std::string action = heartbeat("H", id).at(0).action_id;
    EXPECT_EQ(post("H", "/hub/progress", progress(action)).status, 404);
    EXPECT_EQ(post("OTHER", "/hub/responses", HubResponse{action, true, "forged"}).status, 403);
    post("H", "/hub/responses", HubResponse{action, true, "2.0"});
    EXPECT_EQ(result.get().message, "2.0");
}

TEST_F(Hubs, another_certificate_is_refused_on_every_route_and_takes_nothing) {
    const auto id = register_hub("H");
    register_hub("OTHER HUB");
    register_bot("BOT");
    const std::string action = master.enqueue_hub_action(id, hub_action::Restart{});

    for (const std::string caller : {"OTHER HUB", "BOT"}) {
        for (const net::Response& response :
             {post(caller, "/hub/register", HubRegisterRequest{"hub", "", "H", "1", "b", {}}),
              post(caller, "/hub/heartbeat", heartbeat_of(id)),
              call(caller, "GET", "/hub/actions/1"),
              post(caller, "/hub/progress", progress(action)),
              post(caller, "/hub/responses", HubResponse{action, true, ""}),
              post(caller, "/hub/mint-client-cert", MintClientCertRequest{id, "s", "n", ""})}) {
            EXPECT_EQ(response.status, 403) << caller;
        }
    }
    EXPECT_EQ(post("BOT", "/hub/register", HubRegisterRequest{"", "", "BOT", "", "", {}}).status,
              403);
    EXPECT_EQ(post("H", "/hub/heartbeat", heartbeat_of(99)).status, 404);
    EXPECT_FALSE(master.hub_action_logs.find(action).value().result);
    EXPECT_THAT(heartbeat("H", id), SizeIs(1));
}

TEST_F(Hubs, action_logs_and_load_samples_expire) {
    const auto id = register_hub("H");
    const std::string action = master.enqueue_hub_action(id, hub_action::Restart{});
    const std::string finished = master.enqueue_hub_action(id, hub_action::Restart{});
    heartbeat("H", id);

    purge_expired(master, now() + 23h);
    post("H", "/hub/responses", HubResponse{finished, true, "done"});
    purge_expired(master, now() + 9min);
    EXPECT_TRUE(master.hub_action_logs.find(finished));
    purge_expired(master, now() + 11min);
    EXPECT_FALSE(master.hub_action_logs.find(finished));
    EXPECT_TRUE(master.hub_action_logs.find(action));
    purge_expired(master, now() + std::chrono::days(6));
    EXPECT_EQ(post("H", "/hub/progress", progress(action)).status, 404);
    EXPECT_THAT(storage->get_host_metrics(id, {}), SizeIs(1));
    purge_expired(master, now() + std::chrono::days(8));
    EXPECT_THAT(storage->get_host_metrics(id, {}), IsEmpty());
}

TEST_F(Hubs, a_minted_server_gets_the_best_known_address) {
    const test::Certificates ca;
    use_ca(ca.ca(), ca.ca_key());
    struct Case {
        std::string requested, of_hub, peer, chosen;
    };
    int hubs = 0;
    for (const Case& each : std::vector<Case>{{"203.0.113.1", "203.0.113.2", "::1", "203.0.113.1"},
                                              {"0.0.0.0", "203.0.113.2", "::1", "203.0.113.2"},
                                              {"", "0.0.0.0", "172.32.0.5", "172.32.0.5"},
                                              {"", "", "2001:db8::1", "2001:db8::1"},
                                              {"", "", "172.20.0.5", ""},
                                              {"", "", "::ffff:192.168.1.20", ""}}) {
        const std::string certificate = std::to_string(++hubs);
        const auto id = register_hub(certificate, each.of_hub);
        peer_address = each.peer;
        const auto response =
            post(certificate, "/hub/mint-client-cert",
                 MintClientCertRequest{id, "ctf", "CTF", each.requested, 1, "pw"});
        const GameServer row =
            server(record::from_json<MintClientCertResponse>(response.body).server_id);
        EXPECT_EQ(row.address, each.chosen);
        EXPECT_EQ(stored_config(row).value().address,
                  each.chosen.empty() ? "0.0.0.0" : each.chosen);
        EXPECT_EQ(std::tie(row.status, row.hub_id, row.slug, row.config_version),
                  std::tuple("offline", id, "ctf", 1));
    }
}

TEST_F(Hubs, a_minted_server_gets_the_hubs_update_settings_and_its_rcon_address) {
    const test::Certificates ca;
    use_ca(ca.ca(), ca.ca_key());
    const auto id = register_hub("H");
    storage->change_hub(id, [](Hub& hub) {
        hub.address = "";
        hub.update_channel = "production";
        hub.update_enabled = false;
    });
    peer_address = "10.0.0.2";
    for (const std::string address : {"203.0.113.1", ""}) {
        MintClientCertRequest request{id, "ctf", "CTF", address, 1, "pw"};
        request.rcon_ip = "127.0.0.1";
        const auto response = post("H", "/hub/mint-client-cert", request);
        const GameServer row =
            server(record::from_json<MintClientCertResponse>(response.body).server_id);
        EXPECT_EQ(row.update_channel, "production");
        EXPECT_FALSE(row.update_enabled);
        EXPECT_EQ(stored_config(row).value().rcon_ip, "127.0.0.1");
        EXPECT_EQ(stored_config(row).value().address, address.empty() ? "127.0.0.1" : address);
    }
}

TEST_F(Hubs, a_failed_minting_names_its_step_and_creates_no_server) {
    const test::Certificates ca;
    const auto id = register_hub("H");
    const auto mint = [&](Storage::Id hub_id) {
        const auto response =
            post("H", "/hub/mint-client-cert", MintClientCertRequest{hub_id, "s", "n", ""});
        return fmt::format("{} {}", response.status, response.body);
    };
    EXPECT_EQ(mint(99), "404 Unknown hub_id");
    EXPECT_THAT(mint(id), StartsWith("500 read CA cert: "));
    use_ca(ca.ca(), "");
    EXPECT_THAT(mint(id), StartsWith("500 read CA key: "));
    use_ca(ca.ca(), ca.ca());
    EXPECT_THAT(mint(id), StartsWith("500 mint cert: "));
    EXPECT_THAT(storage->get_servers(), IsEmpty());
}

}  // namespace
}  // namespace qv::sync
