#include "sync/client/sync_manager.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "base/critical_section.h"
#include "base/directory.h"
#include "base/file.h"
#include "base/log.h"
#include "bot/bot_parts.h"
#include "model/level.h"
#include "scripted_master.h"
#include "storage/sqlite/connection.h"
#include "support/file_size_limit.h"
#include "support/game_host.h"

namespace qv::sync {
namespace {

using namespace std::chrono_literals;
using test::eventually;
using testing::HasSubstr;
using testing::Not;
using State = ScriptedMaster::State;

class SyncManager : public testing::Test {
protected:
    SyncManager() {
        write_config("own");
        parts_.clients.connect("3", Client("RICO", "Rico"));
    }

    void write_config(std::string_view password) const {
        replace_file(
            config_path_,
            fmt::format("[quorvane]\nbot_name = ''\ndatabase = ''\nlogfile = ''\n"
                        "[server]\npublic_ip = '127.0.0.1'\nport = 1\nrcon_password = '{}'\n",
                        password));
    }

    // Replaces a running manager, as a restart of the process does.
    void start() {
        manager_.reset();
        const ClientSection settings{master_.url(), "Alpha", own_.certificate, own_.key,
                                     master_.certificates.ca()};
        manager_.emplace(settings, *parts_.storage, config_path_, update_settings_,
                         SyncPeriods{.heartbeat = 20ms,
                                     .player_push = 20ms,
                                     .request_poll = 20ms,
                                     .registration_retry = 20ms,
                                     .reconnect = 20ms});
        manager_->attach_bot_context(parts_.bot);
        manager_->allow_remote_commands();
    }

    void script(const std::function<void(State&)>& change) { master_.state.change(change); }
    bool master_sees(const std::function<bool(const State&)>& condition) {
        return eventually([&] { return master_.state.read(condition); });
    }
    // Heartbeats run one after another, so the second call shows that the first is handled.
    void wait_for_heartbeat() { ASSERT_TRUE(master_.wait_for_calls("heartbeat", 2)); }

    void say(int lines) {
        for (; lines > 0; --lines) {
            said_.push_back(std::to_string(said_.size()));
            manager_->forward(parts_.events.make("EVT_CLIENT_SAY", Text{said_.back()}, 3));
        }
    }

    void expect_all_lines_once_in_order() {
        std::vector<std::string> received;
        eventually([&] {
            received.clear();
            for (const EventBatch& batch : master_.state.get().event_batches) {
                for (const EventPayload& event : batch.events)
                    received.push_back(event.data["Text"]);
            }
            return received.size() >= said_.size();
        });
        EXPECT_EQ(received, said_);
    }

    std::size_t queued() const { return parts_.storage->dequeue_sync(-1).size(); }
    std::string password_in_file() const {
        return QuorvaneConfig::from_file(config_path_).server.rcon_password;
    }

    void offer_config(std::int64_t version, const std::string& password) {
        script([&](State& s) {
            s.registration.config_version = s.heartbeat.config_version = version;
            s.config_json = record::to_json(ServerConfigPayload{"127.0.0.1", 1, password});
        });
    }

    const log::Capture log_;
    ScriptedMaster master_;
    const test::Certificates::Pair own_ = master_.certificates.issue("bot");
    test::BotParts parts_;
    std::filesystem::path config_path_ = parts_.directory / "bot.toml";
    update::LiveSettings update_settings_{UpdateSection()};
    std::vector<std::string> said_;
    std::optional<ClientSyncManager> manager_;
};

TEST_F(SyncManager, delivers_events_in_order_across_an_outage_and_a_restart) {
    start();
    say(5);
    expect_all_lines_once_in_order();

    script([](State& s) { s.forced_status = {{"events", 503}, {"register", 503}}; });
    say(250);
    config_path_ = parts_.directory / "./bot.toml";  // the same file
    start();
    EXPECT_EQ(queued(), 250U);

    script([](State& s) {
        s.forced_status.erase("register");
        s.registration.server_id = 8;
    });
    say(5);
    ASSERT_TRUE(master_.wait_for_calls("events", 2));  // each failed drain is a lost connection
    script([](State& s) { s.forced_status.clear(); });
    say(5);
    expect_all_lines_once_in_order();

    const EventBatch last = master_.state.get().event_batches.back();
    EXPECT_EQ(last.server_id, 8);
    EXPECT_EQ(last.events.back().data, Json({{"Text", "264"}, {"guid", "RICO"}, {"name", "Rico"}}));
    EXPECT_TRUE(eventually([&] { return queued() == 0; }));
}

TEST_F(SyncManager, delivers_each_event_once_although_the_database_refuses_writes) {
    sql::SqliteConnection database(parts_.directory / "bot.db");
    const auto refuse = [&](std::string_view write) {
        database.run_once(
            fmt::format("CREATE TRIGGER no_{0} BEFORE {0} ON sync_queue "
                        "BEGIN SELECT RAISE(ABORT, 'full'); END",
                        write));
    };
    const auto start_with_queued = [&](int lines) {
        script([](State& s) { s.forced_status["register"] = 503; });
        start();
        say(lines);
        ASSERT_TRUE(eventually([&] { return queued() == static_cast<std::size_t>(lines); }));
        refuse("UPDATE");
        const int calls = master_.calls("events");
        script([](State& s) { s.forced_status.clear(); });
        ASSERT_TRUE(eventually([&] { return master_.calls("events") > calls; }));
    };
    start_with_queued(250);
    say(5);
    ASSERT_TRUE(eventually([&] { return queued() == 255; }));
    database.run_once("DROP TRIGGER no_UPDATE");
    expect_all_lines_once_in_order();
    ASSERT_TRUE(eventually([&] { return queued() == 0; }));

    start_with_queued(3);
    refuse("INSERT");
    say(5);
    expect_all_lines_once_in_order();
    EXPECT_EQ(queued(), 3U);
    database.run_once("DROP TRIGGER no_UPDATE");
    ASSERT_TRUE(eventually([&] { return queued() == 0; }));
    expect_all_lines_once_in_order();
    EXPECT_THAT(log_.text(), Not(HasSubstr("Lost connection")));

    script([](State& s) { s.forced_status["register"] = 503; });
    start();
    say(5);
    ASSERT_TRUE(eventually(
        [&] { return log_.text().find("Failed to queue events") != std::string::npos; }));
    say(5);
    {
        const ExitLock does_not_wait_for_the_database;
    }
    database.run_once("DROP TRIGGER no_INSERT");
    ASSERT_TRUE(eventually([&] { return queued() == 10; }));
    script([](State& s) { s.forced_status.clear(); });
    expect_all_lines_once_in_order();
}

TEST_F(SyncManager, an_exit_waits_until_the_events_are_stored) {
    start();
    script([](State& s) { s.stalled_route = "events"; });
    say(1);
    ASSERT_TRUE(eventually([&] { return master_.calls("events") == 1; }));
    say(150);
    auto stored_at_exit = std::async([&] {
        const ExitLock exiting;
        return queued();
    });
    ASSERT_TRUE(eventually(is_exit_pending));
    script([](State& s) { s.stalled_route.clear(); });
    EXPECT_EQ(stored_at_exit.get(), 150U);
    expect_all_lines_once_in_order();  // the exit was cancelled
}

TEST_F(SyncManager, an_exit_does_not_wait_for_the_events_that_follow) {
    script([](State& s) { s.forced_status["register"] = 503; });
    sql::SqliteConnection store(parts_.directory / "bot.db");
    store.run_once(
        "CREATE TRIGGER slow_disk AFTER INSERT ON sync_queue "
        "BEGIN SELECT hex(zeroblob(100000)); END");
    start();
    std::jthread game([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const auto stored = store.one<std::size_t>("SELECT COUNT(*) FROM sync_queue");
            if (said_.size() < *stored + 300) say(100);
        }
    });
    ASSERT_TRUE(eventually([&] { return queued() > 0; }));
    const auto exit = std::async(std::launch::async, [] { const ExitLock exiting; });
    EXPECT_EQ(exit.wait_for(30s), std::future_status::ready);
    game.request_stop();
}

TEST_F(SyncManager, takes_events_and_sends_heartbeats_while_a_drain_hangs) {
    parts_.storage->enqueue_sync("event", {}, "create", "not json", {});
    script([](State& s) { s.forced_status["register"] = 500; });
    start();
    say(1);
    ASSERT_TRUE(eventually([&] { return queued() == 2; }));

    script([](State& s) {
        s.forced_status.clear();
        s.stalled_route = "events";
    });
    ASSERT_TRUE(eventually([&] { return master_.calls("events") == 1; }));
    say(2000);
    wait_for_heartbeat();
    script([](State& s) { s.stalled_route.clear(); });
    expect_all_lines_once_in_order();
    EXPECT_THAT(log_.text(), HasSubstr("Skipping unreadable queued item"));
}

TEST_F(SyncManager, drops_refused_events_and_stays_connected) {
    script([](State& s) { s.forced_status["events"] = 422; });
    start();
    say(1);
    EXPECT_TRUE(
        eventually([&] { return log_.text().find("Master refused events") != std::string::npos; }));
    wait_for_heartbeat();
    EXPECT_EQ(master_.calls("register"), 1);
    EXPECT_TRUE(eventually([&] { return queued() == 0; }));
}

TEST_F(SyncManager, registers_again_after_a_403_and_keeps_the_refused_events) {
    start();
    for (const std::string route : {"heartbeat", "events", "requests"}) {
        script([&](State& s) { s.forced_status[route] = 403; });
        say(3);
        ASSERT_TRUE(master_.wait_for_calls("register", 2)) << route;
        script([](State& s) { s.forced_status.clear(); });
        expect_all_lines_once_in_order();
    }
}

TEST_F(SyncManager, a_websocket_that_cannot_be_opened_does_not_end_the_registration) {
    script([](State& s) { s.forced_status["ws"] = 400; });
    start();
    ASSERT_TRUE(master_.wait_for_calls("ws", 3));
    EXPECT_EQ(master_.calls("register"), 1);
}

TEST_F(SyncManager, applies_what_a_restored_master_saves_but_not_what_its_backup_held) {
    offer_config(9, "newest");
    start();
    wait_for_heartbeat();

    offer_config(5, "from the backup");
    ASSERT_TRUE(eventually([&] { return master_.calls("register") == 2; }));
    wait_for_heartbeat();
    EXPECT_EQ(password_in_file(), "own");

    script([](State& s) { s.registration.config_pending = true; });
    offer_config(3, "saved after another restore");
    EXPECT_TRUE(eventually([&] { return password_in_file() == "saved after another restore"; }));
}

TEST_F(SyncManager, fetches_a_change_saved_while_stopped_once) {
    offer_config(4, "first");
    start();
    wait_for_heartbeat();
    EXPECT_EQ(password_in_file(), "own");  // with no stored version, the master's is adopted

    manager_.reset();
    offer_config(5, "second");
    start();
    EXPECT_TRUE(manager_->config_changes().newer_than(0, 30s));
    EXPECT_EQ(password_in_file(), "second");
    start();
    wait_for_heartbeat();
    EXPECT_EQ(master_.calls("config"), 1);

    manager_.reset();
    offer_config(1, "restored");  // the master's database came back from a backup
    start();
    wait_for_heartbeat();
    offer_config(2, "third");
    EXPECT_TRUE(eventually([&] { return password_in_file() == "third"; }));
}

TEST_F(SyncManager, retries_the_first_pull_of_an_unconfigured_bot) {
    write_config("");
    offer_config(1, "pushed");
    script([](State& s) { s.forced_status["config"] = 500; });
    start();
    ASSERT_TRUE(master_.wait_for_calls("config", 2));
    script([](State& s) { s.forced_status.clear(); });
    EXPECT_TRUE(manager_->config_changes().newer_than(0, 30s));
    EXPECT_EQ(password_in_file(), "pushed");
}

TEST_F(SyncManager, grants_rights_and_pushes_only_the_stored_ones) {
    const auto level_in = [&](const char* slot) {
        return parts_.clients.get_by_cid(slot)->level();
    };
    script([](State& s) {
        s.stalled_route = "heartbeat";
        s.heartbeat.effective_permissions = {{"RICO", bits_of_level(40)},
                                             {"ANA", bits_of_level(100)}};
    });
    start();
    EXPECT_TRUE(parts_.clients.is_in_fleet()) << "also before the master has answered";
    script([](State& s) { s.stalled_route = "events"; });
    wait_for_heartbeat();
    EXPECT_EQ(level_in("3"), 40U);

    parts_.clients.connect("4", Client("", "Ana"));
    parts_.clients.update("4", [](Client& late) {
        late.guid = "ANA";
        late.group_bits = 4;
    });
    EXPECT_EQ(level_in("4"), 100U);
    ASSERT_TRUE(master_sees([](const State& s) { return s.players.size() == 2; }));
    for (const PlayerSync& player : master_.state.get().players) {
        EXPECT_EQ(player.group_bits, player.guid == "ANA" ? 4U : 0U);
    }

    script([](State& s) { s.heartbeat.effective_permissions.clear(); });
    wait_for_heartbeat();
    EXPECT_EQ(level_in("3"), 0U);
}

TEST_F(SyncManager, starts_with_the_rights_that_the_same_master_granted_last) {
    const auto file = parts_.directory / "state" / "fleet-rights.json";
    const auto grant = [&](std::uint32_t level) {
        script([&](State& s) {
            s.forced_status.clear();
            s.heartbeat.effective_permissions = {{"RICO", bits_of_level(level)}};
        });
        start();
        wait_for_heartbeat();
    };
    const auto level_without_master = [&] {
        script([](State& s) { s.forced_status["register"] = 503; });
        start();
        return parts_.clients.get_by_cid("3")->level();
    };
    grant(100);
    EXPECT_EQ(level_without_master(), 100U);
    EXPECT_EQ(test::file_mode(file), 0600U);
    std::filesystem::create_hard_link(file, parts_.directory / "same file");
    grant(100);
    EXPECT_EQ(std::filesystem::hard_link_count(file), 2U) << "written again without a change";

    grant(40);
    EXPECT_EQ(level_without_master(), 40U);

    const std::string saved = read_file(file);
    replace_file(file, saved.substr(0, saved.size() / 2));
    EXPECT_EQ(level_without_master(), 0U);
    replace_file(file, saved);
    const auto paired_again = master_.certificates.issue("bot again");
    replace_file(own_.certificate, read_file(paired_again.certificate));
    replace_file(own_.key, read_file(paired_again.key));
    EXPECT_EQ(level_without_master(), 0U);

    grant(100);
    {
        const test::FileSizeLimit disk_is_full(0);
        grant(0);
    }
    EXPECT_EQ(level_without_master(), 0U) << "withdrawn while the disk was full";
}

TEST_F(SyncManager, adopts_update_settings) {
    script([](State& s) {
        s.heartbeat.update_channel = "dev";
        s.heartbeat.update_interval = 120;
    });
    start();
    wait_for_heartbeat();
    EXPECT_EQ(update_settings_.get().channel, "dev");
    EXPECT_EQ(QuorvaneConfig::from_file(config_path_).update.check_interval, 120U);
}

TEST_F(SyncManager, answers_requests_in_order_and_replaces_an_oversized_answer) {
    const auto large = parts_.directory / "q3ut4.cfg";
    replace_file(large, std::string(3'000'000, '/'));
    script([&](State& s) {
        s.stalled_route = "responses";
        s.requests = {{"a", request::ParseConfigFile{large}}, {"b", request::GetPlayers{}}};
    });
    start();
    ASSERT_TRUE(eventually([&] { return master_.calls("responses") == 1; }));
    wait_for_heartbeat();
    script([](State& s) { s.stalled_route.clear(); });

    ASSERT_TRUE(master_sees([](const State& s) { return s.responses.size() == 2; }));
    const auto responses = master_.state.get().responses;
    EXPECT_EQ(responses[0].request_id, "a");
    EXPECT_THAT(std::get<response::Error>(responses[0].response).message,
                HasSubstr("too large to send (300"));
    EXPECT_EQ(std::get<response::Players>(responses[1].response).players.at(0).name, "Rico");
}

TEST_F(SyncManager, a_restart_waits_until_the_master_has_the_result_of_an_installation) {
    const auto directory = parts_.directory / "game";
    create_directory_tree(directory / "q3ut4");
    const GameServerWizardParams game{.install_path = directory,
                                      .hostname = "Alpha",
                                      .public_ip = "192.0.2.1",
                                      .port = 27960,
                                      .rcon_password = "new",
                                      .game_mode = "CTF",
                                      .max_clients = 16};
    script([&](State& s) { s.requests = {{"install", request::InstallGameServerWizard{game}}}; });
    start();
    ASSERT_TRUE(master_sees([](const State& s) { return !s.responses.empty(); }));
    auto last_response = std::async([&] {
        wait_for_critical_sections({});
        return master_.state.get().responses.back().response;
    });
    while (last_response.wait_for(1s) != std::future_status::ready) {
        script([](State& s) { s.requests = {{"status", request::InstallStatus{}}}; });
    }
    EXPECT_EQ(std::get<response::InstallComplete>(last_response.get()).rcon_password, "new");
}

TEST_F(SyncManager, carries_out_remote_commands_and_reopens_the_websocket) {
    const auto send = [&](const std::string& text) {
        ASSERT_TRUE(master_sees([](const State& s) { return s.socket != nullptr; }));
        master_.state.get().socket->send(std::make_shared<std::string>(text));
    };
    const auto command = [](RemoteAction action) {
        return record::to_json(SyncMessage(message::Command{{"id", std::move(action)}}));
    };
    start();
    send("not json");
    send(command(remote::Kick{"3;quit", ""}));
    send(command(remote::Kick{"7", ""}));
    send(command(remote::Ban{"7", "", ""}));
    send(command(remote::Rcon{"cyclemap"}));
    EXPECT_TRUE(parts_.server.wait_for("cyclemap", 30s));
    EXPECT_THAT(log_.text(), testing::ContainsRegex("WARN.*no player is known in slot 7"));
    EXPECT_THAT(parts_.server.commands(), testing::ElementsAre("cyclemap"));

    script([](State& s) { std::exchange(s.socket, nullptr)->close(); });
    send(command(remote::Say{"again"}));
    EXPECT_THAT(parts_.server.wait_for_any("say", 30s), HasSubstr("again"));
    EXPECT_EQ(master_.calls("register"), 2);
}

}  // namespace
}  // namespace qv::sync
