#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "model/fleet.h"
#include "response_helpers.h"
#include "support/eventually.h"
#include "sync/master/server_config.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

// A master with one hub, whose part the test plays.
class HubRoutes : public testing::Test {
protected:
    HubRoutes() {
        app.as("admin");
        Hub hub;
        hub.name = "edge";
        hub_id = app.storage->save_hub(hub);
    }

    Response send(const std::string& method, const std::string& path,
                  const std::string& body = "") {
        return app.send(method, fmt::format("/api/v1/hubs/{}{}", hub_id, path), body);
    }

    // Takes the next action, answers it and returns it as the hub receives it.
    Json answer_next_action(bool ok, const std::string& message = "from the hub",
                            const std::optional<Json>& data = {}) {
        EXPECT_TRUE(test::eventually([&] { return app.master.hub_actions.queued(hub_id) > 0; }));
        const auto entry = app.master.hub_actions.take(hub_id).at(0);
        const sync::HubResponse result{entry.id, ok, message, data};
        app.master.hub_action_logs.set_result(result);
        EXPECT_TRUE(app.master.hub_actions.answer(entry.id, result));
        return record::to_value(entry.request);
    }

    Storage::Id add_server(const std::string& slug, std::optional<Storage::Id> hub) {
        GameServer server;
        server.name = slug;
        server.slug = slug;
        server.hub_id = hub;
        server.config_json = R"({"address": "192.0.2.1", "port": 27960, "rcon_password": "pw",
                                 "rcon_port": 27960})";
        return app.storage->save_server(server);
    }

    // A record of the bot "a" whose bot was last seen that long ago.
    Storage::Id add_attempt(const std::string& certificate,
                            std::optional<std::chrono::seconds> age) {
        const auto id = add_server("a", hub_id);
        app.storage->change_server(id, [&](GameServer& server) {
            server.cert_fingerprint = certificate;
            if (age) server.last_seen = now() - *age;
        });
        return id;
    }

    void report_certificate(const std::optional<std::string>& certificate) {
        app.master.hub_clients.set(
            hub_id, {{.slug = "a", .systemd_state = "inactive", .cert_fingerprint = certificate}});
    }

    Response delete_server(Storage::Id id) {
        return app.send("DELETE", fmt::format("/api/v1/servers/{}", id));
    }

    // As during a shutdown, which ends every wait for a hub.
    Response delete_without_waiting(const std::string& path) {
        std::stop_source shutdown;
        shutdown.request_stop();
        net::Request request{.method = "DELETE", .path = path};
        request.headers.push_back({"authorization", app.authorization});
        request.stop = shutdown.get_token();
        return app.router.handle(request);
    }

    static std::string warning_of(const Response& response) {
        EXPECT_EQ(response.status, 200);
        return response.status == 200 ? body_of(response).value("warning", "") : "";
    }

    WebApp app{WebApp::Mode::Master};
    Storage::Id hub_id = 0;
};

TEST(HubRoutesOnABot, answer_503_before_any_validation) {
    WebApp app;
    app.as("admin");
    for (const Response& response :
         {app.get("/api/v1/hubs"), app.get("/api/v1/hubs/1"), app.get("/api/v1/hubs/1/version"),
          app.send("DELETE", "/api/v1/hubs/1"), app.post("/api/v1/hubs/1/restart", ""),
          app.put("/api/v1/hubs/1/update-channel", R"({"channel": "stable"})"),
          app.post("/api/v1/hubs/1/clients/a/action", R"({"action": "logs"})"),
          app.post("/api/v1/hubs/1/clients/a/reconfigure-game-server", R"({"port": 0})")}) {
        EXPECT_EQ(error_of(response), "503 Hub orchestration is only available in master mode");
    }
}

TEST_F(HubRoutes, reject_invalid_input_and_queue_nothing) {
    const std::string reconfigure = "/clients/a/reconfigure-game-server";
    const struct {
        std::string method, path, body, error;
    } cases[] = {
        {"PUT", "/update-channel", R"({"channel": " Beta "})",
         "400 Invalid channel 'Beta' — expected one of: production, beta, alpha, dev"},
        {"PUT", "/update-interval", R"({"interval_secs": 59})", "400 Invalid interval 59s"},
        {"PUT", "/update-interval", R"({"interval_secs": 604801})", "400 Invalid interval 604801s"},
        {"POST", "/clients/a/action", R"({"action": "Stop"})", "400 unknown action: Stop"},
        {"POST", reconfigure, R"({"port": 0, "extra_args": [";"]})", "400 port must be > 0"},
        {"POST", reconfigure, R"({"port": 1, "extra_args": [";"]})", "400 invalid extra_args: "},
        {"POST", reconfigure, R"({"port": 1, "net_ip": "a\nExecStart=+/bin/sh"})", "400 "},
        {"GET", "/suggest-port?requested=65536", "", "400 "},
        {"DELETE", "/clients/a?remove_data=1", "", "400 "},
    };
    for (const auto& [method, path, body, error] : cases) {
        EXPECT_THAT(error_of(send(method, path, body)), StartsWith(error)) << path << body;
    }
    EXPECT_EQ(app.master.hub_actions.queued(hub_id), 0u);
}

TEST_F(HubRoutes, waiting_routes_relay_even_a_failed_result) {
    const struct {
        std::string method, path, body, action;
    } cases[] = {
        {"GET", "/suggest-port", "", "SuggestPort"},
        {"POST", "/restart", "", "Restart"},
        {"POST", "/force-update", "", "ForceUpdate"},
        {"POST", "/clients/a/action", R"({"action": "start"})", "StartClient"},
        {"POST", "/clients/a/action", R"({"action": "stop"})", "StopClient"},
        {"POST", "/clients/a/action", R"({"action": "restart"})", "RestartClient"},
    };
    for (const auto& route : cases) {
        auto hub = std::async(std::launch::async, [&] { return answer_next_action(false); });
        const Response response = send(route.method, route.path, route.body);
        EXPECT_EQ(hub.get().at("action_type"), route.action);
        EXPECT_EQ(response.status, 200);
        EXPECT_EQ(body_of(response).at("message"), "from the hub");
    }
}

TEST_F(HubRoutes, the_version_summary_shows_the_stored_update_settings) {
    send("PUT", "/update-channel", R"({"channel": " dev "})");
    send("PUT", "/update-interval", R"({"interval_secs": 60})");
    send("PUT", "/update-enabled", R"({"enabled": false})");
    app.master.hub_versions.set(hub_id, {"2.0.0", "build-1"});

    const Json summary = body_of(send("GET", "/version"));
    EXPECT_EQ(summary.at("channel"), "dev");
    EXPECT_EQ(summary.at("update_interval"), 60);
    EXPECT_EQ(summary.at("update_enabled"), false);
    EXPECT_EQ(summary.at("cached").at("build_hash"), "build-1");
    EXPECT_THAT(summary.at("latest").value("error", ""), StartsWith("Manifest check failed: "));
}

TEST_F(HubRoutes, pinning_a_hub_pins_its_bots) {
    const auto own = add_server("a", hub_id);
    const auto other = add_server("a", app.storage->save_hub(Hub()));
    send("PUT", "/update-channel", R"({"channel": "production"})");
    send("PUT", "/update-enabled", R"({"enabled": false})");

    EXPECT_EQ(app.storage->get_server(own)->update_channel, "production");
    EXPECT_FALSE(app.storage->get_server(own)->update_enabled);
    EXPECT_EQ(app.storage->get_server(other)->update_channel, "beta");
    EXPECT_TRUE(app.storage->get_server(other)->update_enabled);
}

TEST_F(HubRoutes, metrics_cover_the_requested_range) {
    for (const auto age : {0h, 2h, 12h, 48h, 200h}) {
        app.storage->record_host_metric({.hub_id = hub_id, .ts = now() - age});
    }
    for (const auto& [range, count] :
         {std::pair{"24H", 1u}, {"1h", 1u}, {"6h", 2u}, {"24h", 3u}, {"7d", 4u}}) {
        EXPECT_EQ(body_of(send("GET", fmt::format("/metrics?range={}", range))).size(), count);
    }
}

TEST_F(HubRoutes, progress_is_shown_only_under_the_actions_hub) {
    const Response accepted = send("POST", "/clients", R"({"slug": "a", "server_name": "A"})");
    ASSERT_EQ(accepted.status, 202);
    const std::string action_id = body_of(accepted).at("action_id");
    EXPECT_EQ(body_of(send("GET", "/actions/" + action_id)).at("done"), false);

    app.master.hub_action_logs.set_result({action_id, true, "installed"});
    const Json progress = body_of(send("GET", "/actions/" + action_id));
    EXPECT_EQ(progress.at("action_kind"), "install_client");
    EXPECT_EQ(progress.at("done"), true);
    EXPECT_EQ(progress.at("result").at("message"), "installed");
    EXPECT_EQ(error_of(app.get("/api/v1/hubs/99/actions/" + action_id)),
              "404 Unknown or expired action");
}

TEST_F(HubRoutes, a_name_is_refused_only_while_a_bot_is_being_installed_under_it) {
    const auto install = [&](const std::string& slug) {
        return send("POST", "/clients", Json{{"slug", slug}, {"server_name", "A"}}.dump()).status;
    };
    EXPECT_EQ(install("server"), 202);
    EXPECT_EQ(install("server"), 409);
    app.master.hub_action_logs.set_result(
        {app.master.hub_actions.take(hub_id).at(0).id, false, ""});
    EXPECT_EQ(install("server"), 202);
    EXPECT_EQ(install("server-2"), 202);
}

TEST_F(HubRoutes, a_successful_uninstall_deletes_the_row_even_after_the_log_was_purged) {
    const auto removed = add_server("a", hub_id);
    const auto failed = add_server("b", hub_id);
    const auto on_no_hub = add_server("a", std::nullopt);

    ASSERT_EQ(send("DELETE", "/clients/b").status, 202);
    answer_next_action(false);
    ASSERT_EQ(send("DELETE", "/clients/a?remove_data=true").status, 202);
    app.master.hub_action_logs.purge(now() + 24h);
    EXPECT_EQ(answer_next_action(true).at("params"), Json({{"slug", "a"}, {"remove_data", true}}));

    EXPECT_TRUE(test::eventually([&] { return !app.storage->get_server(removed); }));
    EXPECT_TRUE(app.storage->get_server(failed));
    EXPECT_TRUE(app.storage->get_server(on_no_hub));
}

TEST_F(HubRoutes, a_reconfiguration_moves_the_stored_port_and_the_rcon_port) {
    const auto id = add_server("a", hub_id);
    const struct {
        std::uint16_t port;
        std::string net_ip, address, rcon_ip;
    } cases[] = {{27961, "0.0.0.0", "192.0.2.1", "127.0.0.1"},
                 {27962, " 192.0.2.7 ", "192.0.2.7", "192.0.2.7"}};
    for (const auto& change : cases) {
        send("POST", "/clients/a/reconfigure-game-server",
             Json({{"port", change.port}, {"net_ip", change.net_ip}}).dump());
        answer_next_action(true, "reconfigured", Json{{"rcon_ip", change.rcon_ip}});
        ASSERT_TRUE(
            test::eventually([&] { return app.storage->get_server(id)->port == change.port; }));
        const auto config = sync::stored_config(*app.storage->get_server(id));
        EXPECT_EQ(config->address, change.address);
        EXPECT_EQ(config->rcon_ip, change.rcon_ip);
        EXPECT_EQ(config->rcon_port, change.port);
        EXPECT_EQ(config->rcon_password, "pw");
    }
}

TEST_F(HubRoutes, only_the_record_that_the_bot_uses_is_reconfigured_and_uninstalls) {
    const struct {
        std::string name;
        std::optional<std::chrono::seconds> older_age, newer_age;
        std::optional<std::string> reported;
        std::string used;
    } cases[] = {
        {"failed, then repeated", {}, 1s, {}, "newer"},
        {"replaced a moment ago", 5s, 1s, "older", "newer"},
        {"the repetition failed", 1s, {}, "older", "older"},
        {"the new certificate is not loaded yet", 1s, {}, "newer", "older"},
        {"stopped, and the hub has not reported", 1h, {}, {}, "older"},
        {"replaced, stopped, and the hub has not reported", 2h, 1h, {}, "newer"},
        {"replaced by a bot that does not start", 1h, {}, "newer", "newer"},
        {"never started", {}, {}, "older", "older"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        auto dead = add_attempt("older", each.older_age);
        auto live = add_attempt("newer", each.newer_age);
        if (each.used == "older") std::swap(dead, live);
        report_certificate(each.reported);

        send("POST", "/clients/a/reconfigure-game-server", R"({"port": 27999})");
        answer_next_action(true);
        ASSERT_TRUE(test::eventually([&] { return app.storage->get_server(live)->port == 27999; }));
        EXPECT_EQ(app.storage->get_server(dead)->port, 0);

        EXPECT_EQ(delete_server(dead).status, 204);
        EXPECT_FALSE(app.storage->get_server(dead));

        const auto never_used = add_attempt("third", {});
        auto hub = std::async(std::launch::async, [&] { return answer_next_action(true); });
        EXPECT_EQ(delete_server(live).status, 204);
        EXPECT_EQ(hub.get().at("params"),
                  Json({{"slug", "a"}, {"remove_data", true}, {"cert_fingerprint", each.used}}));
        app.storage->delete_server(never_used);
    }
}

TEST_F(HubRoutes, nothing_is_uninstalled_while_the_record_in_use_is_not_known) {
    add_attempt("older", {});
    const auto newer = add_attempt("newer", {});
    EXPECT_THAT(warning_of(delete_server(newer)), HasSubstr("nothing was uninstalled"));
    EXPECT_FALSE(app.storage->get_server(newer));
}

TEST_F(HubRoutes, a_record_that_the_hub_finds_unused_is_deleted_without_a_warning) {
    // The bot was installed again, and its hub has not sent a heartbeat since.
    const auto older = add_attempt("older", 1s);
    add_attempt("newer", {});
    auto hub = std::async(std::launch::async, [&] {
        answer_next_action(false, fmt::format("The bot 'a' {}, so nothing was removed",
                                              sync::hub_action::UninstallClient::refused));
    });
    EXPECT_EQ(delete_server(older).status, 204);
}

TEST_F(HubRoutes, an_uninstall_that_names_an_unused_record_deletes_only_that) {
    const auto dead = add_attempt("older", {});
    const auto live = add_attempt("newer", 1s);
    const auto uninstall = [&](Storage::Id id) {
        return send("DELETE", fmt::format("/clients/a?server_id={}", id)).status;
    };
    EXPECT_EQ(uninstall(add_server("b", hub_id)), 404);
    EXPECT_EQ(uninstall(dead), 204);
    EXPECT_FALSE(app.storage->get_server(dead));
    EXPECT_EQ(app.master.hub_actions.queued(hub_id), 0u);
    EXPECT_EQ(uninstall(live), 202);
    EXPECT_EQ(answer_next_action(true).at("params").at("cert_fingerprint"), "newer");
}

TEST_F(HubRoutes, a_server_removal_that_fails_or_is_not_confirmed_warns) {
    const auto failing = add_server("a", hub_id);
    auto hub = std::async(std::launch::async, [&] {
        answer_next_action(false, R"(Errors: {"all_ok":false,"slug":"a","client_steps":[
            {"ok":false,"message":"sudo failed\n"},{"ok":true,"message":"Removed it"}]})");
    });
    EXPECT_THAT(warning_of(delete_server(failing)),
                HasSubstr("reported an error: sudo failed. The bot"));
    EXPECT_FALSE(app.storage->get_server(failing));

    const auto silent = add_server("b", hub_id);
    EXPECT_THAT(warning_of(delete_without_waiting(fmt::format("/api/v1/servers/{}", silent))),
                testing::AllOf(HasSubstr("did not confirm"),
                               HasSubstr("make sure that no other record uses it")));
    EXPECT_FALSE(app.storage->get_server(silent));
}

TEST_F(HubRoutes, deleting_a_hub_orders_its_removal_and_keeps_its_servers) {
    const auto id = add_server("a", hub_id);
    const sync::HubClientStatus installed{.slug = "a", .systemd_state = "active"};
    app.master.hub_clients.set(hub_id, {installed, installed});
    const Json page = body_of(send("GET", ""));
    EXPECT_EQ(column(page.at("clients"), "slug"), Json::array({"a"}));
    EXPECT_EQ(page.value("installed_bots", 0), 2);

    auto hub = std::async(std::launch::async, [&] { return answer_next_action(true); });
    EXPECT_EQ(send("DELETE", "").status, 204);
    EXPECT_EQ(hub.get().at("action_type"), "SelfUninstall");
    EXPECT_EQ(error_of(send("GET", "")), "404 Not found");
    EXPECT_EQ(app.storage->get_server(id)->hub_id, std::nullopt);
}

TEST_F(HubRoutes, a_hub_removal_that_fails_warns) {
    const struct {
        bool ok;
        std::string message;
        Json failed_clients;
        std::string warning;
    } cases[] = {
        {false, "Disk error", {}, "reported an error: Disk error."},
        {true, "Hub will exit but self-uninstall dispatch failed: no sudo", {}, "no sudo."},
        {true, "Hub self-uninstall dispatched.", {"a", "b"}, "could not remove a, b."},
    };
    for (const auto& each : cases) {
        hub_id = app.storage->save_hub(Hub());
        auto hub = std::async(std::launch::async, [&] {
            answer_next_action(each.ok, each.message,
                               Json{{"failed_clients", each.failed_clients}});
        });
        EXPECT_THAT(warning_of(send("DELETE", "")), HasSubstr(each.warning));
        EXPECT_FALSE(app.storage->get_hub(hub_id));
    }
}

TEST_F(HubRoutes, a_hub_that_refuses_its_removal_keeps_its_record) {
    const std::string refusal(sync::hub_action::SelfUninstall::refused);
    auto hub = std::async(std::launch::async, [&] { answer_next_action(false, refusal); });
    EXPECT_THAT(error_of(send("DELETE", "")), StartsWith("409 " + refusal));
    EXPECT_TRUE(app.storage->get_hub(hub_id));
}

TEST_F(HubRoutes, a_deletion_that_a_shutdown_interrupts_keeps_the_hub) {
    EXPECT_EQ(delete_without_waiting(fmt::format("/api/v1/hubs/{}", hub_id)).status, 503);
    EXPECT_TRUE(app.storage->get_hub(hub_id));
}

TEST_F(HubRoutes, a_ticket_withdraws_an_action_that_the_hub_has_not_fetched) {
    auto ticket = app.master.track_hub_action(hub_id, sync::hub_action::Restart{});
    EXPECT_FALSE(ticket->wait(1ms, {}));
    EXPECT_TRUE(ticket->is_queued());
    ticket.reset();
    EXPECT_EQ(app.master.hub_actions.queued(hub_id), 0u);
}

}  // namespace
}  // namespace qv::web
