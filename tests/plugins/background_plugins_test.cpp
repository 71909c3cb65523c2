#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <latch>

#include "base/critical_section.h"
#include "base/descriptor.h"
#include "base/file.h"
#include "base/log.h"
#include "base/queue.h"
#include "base/thread.h"
#include "model/chat.h"
#include "model/level.h"
#include "model/maps.h"
#include "net/http_server.h"
#include "plugins/bot_game.h"
#include "plugins/chatlogger/chat_writer.h"
#include "plugins/mapconfig/apply_config.h"
#include "storage/create_storage.h"
#include "storage/sqlite/connection.h"
#include "support/eventually.h"
#include "support/temp_dir.h"

// Plugins that do file, HTTP or RCON work in the background.
namespace qv {
namespace {

using net::Request;
using net::Response;
using test::BotGame;
using test::Commands;
using test::GameServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// An HTTP service on a loopback port that records its requests.
class WebService {
public:
    using Answer = std::function<Response(const Request&)>;

    explicit WebService(Answer answer)
        : server_({.name = "service", .address = "127.0.0.1:0"},
                  [this, answer = std::move(answer)](const Request& request) {
                      requests_.push(request);
                      return answer(request);
                  }) {}

    std::string url(std::string_view path) const {
        return fmt::format("http://127.0.0.1:{}{}", server_.port(), path);
    }
    std::optional<Request> next(std::chrono::milliseconds wait = 5s) {
        return requests_.pop_for(wait);
    }

private:
    Queue<Request> requests_{100};
    net::HttpServer server_;
};

Response never_respond(const Request& request) {
    sleep_for(1h, request.stop);
    return {};
}

// Chat commands are answered, and the bot can stop, while the service hangs.
void expect_quick_answers(std::vector<PluginConfig> plugins, WebService& service) {
    Clock::time_point started;
    {
        BotGame game(std::move(plugins));
        started = Clock::now();
        game.join(1, {.name = "Rico", .ip = "203.0.113.7"});
        EXPECT_TRUE(service.next());
        for (int i = 0; i < 5; ++i) {
            EXPECT_THAT(game.say(1, "!leveltest"), ElementsAre(HasSubstr("tell 1 ")));
        }
        EXPECT_LT(Clock::now() - started, 2s);
        started = Clock::now();
    }
    EXPECT_LT(Clock::now() - started, 2s);
}

TEST(Discord, relays_game_events) {
    WebService service([](const Request&) { return Response::text(204, ""); });
    BotGame game{{{.name = "discord",
                   .settings = Json{{"webhook_url", service.url("/rest")},
                                    {"chat_webhook_url", service.url("/chat")},
                                    {"admin_webhook_url", service.url("/admin")},
                                    {"relay_kills", true},
                                    {"rate_limit_ms", 0}}}}};
    const auto expect_notice = [&](std::string_view path, std::string_view text) {
        const auto request = service.next();
        ASSERT_TRUE(request) << text;
        EXPECT_EQ(request->path, path);
        EXPECT_EQ(request->header("Content-Type"), "application/json");
        EXPECT_EQ(request->body,
                  fmt::format(
                      R"({{"allowed_mentions":{{"parse":[]}},"content":"{}","username":"QV Bot"}})",
                      text));
    };
    game.join(1, {.name = "Admin", .team = Team::Red}, level::super_admin);
    expect_notice("/rest", "🗺️ Map changed: **unknown** → **ut4_casa**");
    expect_notice("/rest", "📥 **Admin** connected");
    game.join(2, {.name = "^1Ri^7co", .team = Team::Red, .auth = "rico"});
    expect_notice("/rest", "📥 **Rico** connected");
    game.say(2, "^2hel\"lo");
    expect_notice("/chat", R"(**Rico**: hel\"lo)");
    game.play([](GameServer& server) { server.say_team(2, "!login s3cret"); });
    expect_notice("/chat", "[TEAM] **Rico**: !login ********");
    game.play([](GameServer& server) { server.kill(1, 2); });
    expect_notice("/rest", "💀 **Admin** killed **Rico** with UT_MOD_M4 (none)");
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    expect_notice("/rest", "🗺️ Map changed: **ut4_casa** → **ut4_abbey**");
    game.play([](GameServer& server) { server.start_round(); });
    expect_notice("/rest", "🏁 Round started on **ut4_abbey** (2 players)");

    game.happen(game.events.make("EVT_CLIENT_WARN", Text{"^1camping"}, 2));
    expect_notice("/admin", "⚠️ **Rico** was warned: camping");
    game.bot.ban(game.bot.player_in_slot("2"), "^1");
    game.happen(game.events.make("EVT_GAME_WARMUP"));
    expect_notice("/admin", "⛔ **Rico** was banned");
    expect_notice("/rest", "📤 **Rico** disconnected");
    game.leave(1);
    expect_notice("/rest", "📤 **Admin** disconnected");
    EXPECT_FALSE(service.next(100ms));
}

TEST(Discord, omits_an_empty_bot_name) {
    WebService service([](const Request&) { return Response::text(204, ""); });
    BotGame game{{{.name = "discord",
                   .settings = Json{{"webhook_url", service.url("/")}, {"bot_name", " "}}}}};
    start_round(game);
    EXPECT_THAT(service.next()->body, Not(HasSubstr("username")));
}

TEST(Discord, applies_its_rate_limit) {
    WebService service([](const Request&) { return Response::text(500, "broken"); });
    const log::Capture log;
    BotGame game{{{.name = "discord",
                   .settings = Json{{"webhook_url", service.url("/rest")},
                                    {"chat_webhook_url", service.url("/chat")},
                                    {"rate_limit_ms", 60000}}}}};
    game.join(1, "Rico");
    game.say(1, "one");
    game.say(1, "two");
    game.happen(game.events.make("EVT_CLIENT_WARN", Text{"spam"}, 1));
    game.leave(1);
    game.join(1, "Rico");
    EXPECT_EQ(service.next()->path, "/rest");
    EXPECT_EQ(service.next()->path, "/chat");
    EXPECT_THAT(service.next()->body, HasSubstr("was warned: spam"));
    EXPECT_FALSE(service.next(300ms));
    EXPECT_THAT(log.text(),
                HasSubstr("Discord webhook returned non-success status status=500 category=chat"));
}

TEST(Discord, never_logs_its_urls) {
    for (const char* url : {"http://127.0.0.1:1/s3cret", "http://s3cret.invalid/", "s3cret://x",
                            "http://s3cret:x/"}) {
        const log::Capture log;
        BotGame game{{{.name = "discord", .settings = Json{{"webhook_url", url}}}}};
        game.join(1, "Rico");
        ASSERT_TRUE(test::eventually([&] {
            return log.text().find("Failed to send Discord webhook") != std::string::npos;
        })) << url;
        EXPECT_THAT(log.text(), HasSubstr("category=events"));
        EXPECT_THAT(log.text(), Not(HasSubstr("s3cret")));
    }
}

TEST(Discord, does_not_block_the_event_thread) {
    WebService service(never_respond);
    expect_quick_answers({{.name = "discord", .settings = Json{{"webhook_url", service.url("/")}}}},
                         service);
}

PluginConfig geowelcome(const WebService& service) {
    return {.name = "geowelcome",
            .settings = Json{{"geoip_api_url", service.url("/json/$ip?fields=status")},
                             {"welcome_message", "$name: $country [$country_code]"}}};
}

TEST(Geowelcome, announces_the_country_from_the_service) {
    struct Case {
        int status;
        std::string body;
        std::string text;  // empty: nothing is said
    };
    const Case cases[] = {
        {200, R"({"status":"success","country":"Peru","countryCode":"PE"})", "say Rico: Peru [PE]"},
        {500, R"({"status":"success","country":"Pe\nru;\u0007"})", "say Rico: Pe ru;  [??]"},
        {200, R"({"status":"success","country":7})", "say Rico: Unknown [??]"},
        {200, R"({"status":"fail","country":"Peru"})", ""},
        {200, R"(["success"])", ""},
        {200, "<html>busy</html>", ""},
        {200, R"({"status":"success","country":")" + std::string(70000, 'x') + "\"}", ""},
    };
    for (const Case& c : cases) {
        WebService service([&](const Request&) { return Response::text(c.status, c.body); });
        BotGame game{{geowelcome(service)}};
        game.join(1, {.name = "Rico", .ip = "203.0.113.7", .auth = "rico"});
        const auto request = service.next();
        ASSERT_TRUE(request);
        EXPECT_EQ(request->path + "?" + request->query, "/json/203.0.113.7?fields=status");
        if (c.text.empty()) {
            EXPECT_EQ(game.server.wait_for_any("say ", 200ms), "") << c.body.substr(0, 99);
        } else {
            EXPECT_TRUE(game.server.wait_for(c.text)) << c.text;
        }
        EXPECT_FALSE(service.next(50ms)) << "asked again for the same player";
    }
}

TEST(Geowelcome, skips_local_addresses) {
    WebService service([](const Request&) { return Response::text(200, "{}"); });
    BotGame game{{geowelcome(service)}};
    int slot = 1;
    for (const char* ip : {"127.0.0.1", "10.1.2.3", "192.168.0.5", "0.0.0.0"}) {
        game.join(slot++, {.name = "Rico", .guid = ip, .ip = ip});
    }
    EXPECT_FALSE(service.next(200ms));
    game.join(slot, {.name = "Ana", .ip = "172.16.0.5"});
    EXPECT_TRUE(service.next());
}

TEST(Geowelcome, does_not_announce_a_player_who_has_left) {
    Queue<int> answer(1);
    WebService service([&](const Request&) {
        answer.pop_for(5s);
        return Response::text(200, R"({"status":"success"})");
    });
    BotGame game{{geowelcome(service)}};
    game.join(1, {.name = "Rico", .ip = "203.0.113.7"});
    EXPECT_TRUE(service.next());
    game.leave(1);
    answer.push(1);
    EXPECT_EQ(game.server.wait_for_any("say ", 300ms), "");
}

TEST(Geowelcome, does_not_block_the_event_thread) {
    WebService service(never_respond);
    expect_quick_answers({geowelcome(service)}, service);
}

TEST(Mapconfig, applies_the_settings_of_the_new_map) {
    BotGame game{{{.name = "mapconfig"}}};
    MapConfig config;
    config.map_name = "ut4_abbey";
    config.supported_gametypes = "4, ,7";
    config.default_gametype = "7";
    config.timelimit = 0;
    config.g_gear = "0";
    config.g_gravity = -5;
    config.g_teamdamage = 1;
    config.g_suddendeath = 2;
    config.g_followstrict = 3;
    config.bot = 2;
    config.startmessage = "^2Welcome to the abbey";
    config.custom_commands = "set g_password s3cret\r\n\n  exec night.cfg ";
    game.storage->save_map_config(config);
    game.server.set_cvar("g_gametype", "3");
    game.join(1, "Rico");

    const log::Capture log;
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    EXPECT_THAT(game.say(1, "!leveltest"), ElementsAre(HasSubstr("tell 1 ")));
    ASSERT_TRUE(game.server.wait_for("map_restart 0"));
    Commands sent = game.server.commands();
    const auto last_question = std::find(sent.rbegin(), sent.rend(), "g_gametype");
    sent.erase(sent.begin(), last_question.base());
    EXPECT_THAT(sent, ElementsAre("say ^2Welcome to the abbey", "g_gametype 7", "timelimit 0",
                                  "g_gear 0", "g_gravity -5", "g_teamdamage 1", "g_suddendeath 2",
                                  "g_followstrict 3", "bot_minplayers 2", "set g_password s3cret",
                                  "exec night.cfg", "map_restart 0"));
    EXPECT_EQ(game.server.cvar("g_gametype"), "7");
    EXPECT_THAT(log.text(), HasSubstr("Applying per-map configuration map=ut4_abbey commands=10"));
    EXPECT_THAT(log.text(), Not(HasSubstr("s3cret")));
}

// Every map's settings end with the command "done".
struct MapRestart : testing::Test {
    void store(const char* map, const char* gametype, const std::string& custom_command = "") {
        MapConfig config;
        config.map_name = map;
        config.gametype = gametype;
        config.custom_commands = custom_command + "\ndone " + map;
        game.storage->save_map_config(config);
    }
    void load(const std::string& map) {
        game.play([&](GameServer& server) { server.change_map(map); });
        ASSERT_TRUE(game.server.wait_for("done " + map));
    }
    // "Apply now" on the map's page.
    void apply(const char* map) {
        mapconfig::apply_config(game.bot, game.storage->get_map_config(map).value(), {},
                                /*is_map_start=*/false);
    }
    // Maps are configured in order, so all earlier restarts have been sent before the last map's
    // settings. That map may restart, too.
    std::size_t restarts() {
        store("ut4_last", "");
        load("ut4_last");
        const Commands sent = game.server.commands();
        return std::count(sent.begin(), std::ranges::find(sent, "done ut4_last"), "map_restart 0");
    }

    BotGame game{{{.name = "mapconfig"}}};
};

TEST_F(MapRestart, happens_once_until_another_map_is_loaded) {
    store("ut4_swim", "3");
    load("ut4_swim");
    ASSERT_TRUE(game.server.wait_for("map_restart 0"));
    EXPECT_EQ(game.server.map(), "ut4_swim");
    EXPECT_EQ(game.server.cvar("g_gametype"), "3");

    game.server.set_cvar("g_gametype", "7");  // as if the server's own script had set it back
    game.play([](GameServer&) {});
    ASSERT_TRUE(game.server.wait_for("done ut4_swim"));
    EXPECT_EQ(restarts(), 1u);
    ASSERT_TRUE(game.server.wait_for("map_restart 0")) << "ends the map's game type";

    game.server.set_cvar("g_gametype", "7");
    store("ut4_moon", "7", "SET g_gametype \"8\"");
    load("ut4_moon");
    ASSERT_TRUE(game.server.wait_for("map_restart 0"));
    EXPECT_EQ(game.server.cvar("g_gametype"), "8");
}

TEST_F(MapRestart, ends_a_game_type_that_was_set_for_earlier_maps_only) {
    game.server.set_cvar("g_gametype", "7");
    store("ut4_jumpents", "9");
    store("ut4_swim", "3");
    store("ut4_casa", "");
    const auto play = [&](const char* map, const char* gametype) {
        load(map);
        EXPECT_TRUE(test::eventually([&] { return game.server.cvar("g_gametype") == gametype; }))
            << map;
    };
    play("ut4_jumpents", "9");
    play("ut4_swim", "3");
    play("ut4_casa", "7");
    play("ut4_jumpents", "9");
    for (const char* gametype : {"4", "9"}) {
        game.server.set_cvar("g_gametype", gametype);  // as if an admin had changed it
        play("ut4_casa", gametype);
    }
    EXPECT_EQ(game.server.commands("g_gametype 7").size(), 1u);

    apply("ut4_swim");
    play("ut4_casa", "9");
    apply("ut4_swim");
    game.rcon.execute("g_gametype 4", {.wait = true});  // another admin
    play("ut4_casa", "4");
    store("ut4_abbey", "", "slow");
    game.server.ignore("slow");
    game.play([](GameServer& server) { server.change_map("ut4_abbey"); });
    ASSERT_TRUE(game.server.wait_for("slow"));
    apply("ut4_swim");  // while the plugin configures the abbey
    play("ut4_casa", "4");
    store("ut4_moon", "4");
    for (const char* map : {"ut4_swim", "ut4_moon"}) apply(map);
    EXPECT_THAT(game.rcon.send("g_gametype").text, Not(HasSubstr("\"3\"")));
}

TEST_F(MapRestart, leaves_the_running_map_its_own_type_and_the_next_ones_the_usual_type) {
    game.server.set_cvar("g_gametype", "7");
    store("ut4_swim", "3");
    store("ut4_moon", "4");
    store("ut4_casa", "");
    MapConfig both;
    both.map_name = "ut4_abbey";
    both.supported_gametypes = "3,7";
    both.default_gametype = "7";
    both.custom_commands = "done ut4_abbey";
    game.storage->save_map_config(both);
    struct Step {
        std::vector<const char*> applied;  // by "Apply now", before the map starts
        const char* map;
        const char* gametype;
        bool is_restarted;
    };
    const Step evening[] = {
        {{}, "ut4_swim", "3", true},
        {{"ut4_casa"}, "ut4_swim", "3", false},
        {{"ut4_casa", "ut4_swim"}, "ut4_casa", "7", true},
        {{}, "ut4_swim", "3", true},
        {{"ut4_moon"}, "ut4_swim", "3", true},
        {{}, "ut4_abbey", "3", false},
        {{"ut4_moon", "ut4_abbey"}, "ut4_casa", "7", false},
    };
    for (const Step& step : evening) {
        for (const char* map : step.applied) {
            apply(map);
            ASSERT_TRUE(game.server.wait_for(fmt::format("done {}", map)));
        }
        load(step.map);
        if (step.is_restarted) {
            ASSERT_TRUE(game.server.wait_for("map_restart 0")) << step.map;
            game.play([](GameServer&) {});
            ASSERT_TRUE(game.server.wait_for(fmt::format("done {}", step.map)));
        }
        EXPECT_EQ(game.server.cvar("g_gametype"), step.gametype) << step.map;
    }
}

TEST_F(MapRestart, needs_a_known_change_of_the_game_type) {
    store("ut4_same", "4");
    load("ut4_same");
    store("ut4_swim", "3");
    game.server.ignore("g_gametype", 12);  // the queries and their retries
    load("ut4_swim");
    EXPECT_EQ(restarts(), 0u);
}

TEST_F(MapRestart, ends_a_type_that_was_set_after_an_unanswered_first_question) {
    store("ut4_swim", "3");
    store("ut4_moon", "4");
    store("ut4_casa", "");
    game.server.ignore("g_gametype", 12);  // the queries and their retries
    load("ut4_swim");
    load("ut4_moon");
    ASSERT_TRUE(game.server.wait_for("map_restart 0"));
    load("ut4_casa");
    EXPECT_TRUE(test::eventually([&] { return game.server.cvar("g_gametype") == "3"; }));
}

TEST_F(MapRestart, is_not_caused_by_a_map_that_has_been_replaced) {
    store("ut4_swim", "3");
    game.server.change_map("ut4_swim");
    EXPECT_EQ(restarts(), 0u);
    EXPECT_THAT(game.server.commands("g_gametype "), testing::IsEmpty());
}

TEST(Mapconfig, reaches_a_server_that_hangs_for_a_moment) {
    BotGame game;
    game.server.set_cvar("g_gametype", "3");
    MapConfig config;
    config.supported_gametypes = "3,7";
    config.default_gametype = "7";
    config.timelimit = 15;
    config.custom_commands = "exec night.cfg";
    game.server.ignore("g_gametype", 3);  // the query, its retry and the next query
    game.server.ignore("timelimit", 1);
    game.server.ignore("exec");
    mapconfig::apply_config(game.bot, config, {});
    EXPECT_EQ(game.server.commands("g_gametype ").size(), 0u) << "the running one is supported";
    EXPECT_EQ(game.server.cvar("timelimit"), "15");
    EXPECT_EQ(game.server.commands("exec").size(), 1u) << "may do something else each time";
}

TEST(Mapconfig, changes_the_game_type_only_when_needed) {
    struct Case {
        const char* supported;
        std::optional<std::string> default_type;
        std::optional<std::string> running;
        std::vector<std::string> commands;
        const char* source = "user";
    };
    const Case cases[] = {
        {" ", "7", "4", {"g_gametype 3"}},   {"4,,7 ", "0", " 7", {}},
        {"4,7", "0", "5", {"g_gametype 0"}}, {"4,7", "0", {}, {"g_gametype 0"}},
        {"4,7", "", "5", {"g_gametype 3"}},  {"4,7", {}, "5", {"g_gametype 3"}},
        {", ,", "0", "", {"g_gametype 0"}},  {"4,7", "0", "11", {}, "auto"},
    };
    for (const Case& c : cases) {
        MapConfig config;
        config.gametype = "3";
        config.supported_gametypes = c.supported;
        config.default_gametype = c.default_type;
        config.source = c.source;
        EXPECT_EQ(mapconfig::build_commands(config, c.running), c.commands)
            << c.supported << " running " << c.running.value_or("nothing");
    }
}

TEST(Chatlogger, writes_chat_to_the_file_and_the_store) {
    test::TempDir directory;
    const auto logs = directory / "logs/chat";
    BotGame game{{{.name = "chatlogger", .settings = Json{{"log_dir", logs.string()}}}}};
    game.join(1, "^1Rico");
    game.say(1, "^2hello");
    game.play([](GameServer& server) { server.say_team(1, "!login s3cret"); });
    game.happen(game.events.make("EVT_CLIENT_PRIVATE_SAY", Text{""}, 7));

    game.plugins = {};  // an orderly stop writes what is queued
    std::vector<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator(logs)) files.push_back(file.path());
    ASSERT_THAT(files, ElementsAre(MatchesRegex(".*/logs/chat/chat_[0-9-]{10}\\.log")));
    const std::string time = "\\[[0-9]{2}:[0-9]{2}:[0-9]{2}\\] ";
    EXPECT_THAT(read_file(files[0]), MatchesRegex(time + "\\[SAY\\] client#1: \\^2hello\n" + time +
                                                  "\\[TEAM\\] client#1: !login \\*{8}\n" + time +
                                                  "\\[PM\\] client#7: \n"));

    std::vector<std::string> rows;
    for (const ChatMessage& row : game.storage->get_chat_messages(10, {})) {
        EXPECT_EQ(row.client_id, game.player(1).id);
        rows.push_back(row.client_name + " " + row.channel + " " + row.message);
    }
    EXPECT_THAT(rows,
                testing::UnorderedElementsAre("^1Rico SAY ^2hello", "^1Rico TEAM !login ********"));
}

TEST(Chatlogger, delays_a_restart_only_by_the_current_write) {
    const test::TempDir directory;
    BotGame game;
    ChatWriter::Line line{.message = {}, .directory = directory.path()};
    line.message.message = std::string(2'000'000, 'x');  // more than a pipe holds
    const auto file =
        directory / ("chat_" + sql_time(line.message.time_add).substr(0, 10) + ".log");
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);
    ChatWriter writer(*game.storage);
    writer.write(line);
    std::ifstream pipe(file);                                 // returns when the write has begun
    const Descriptor open_end(open(file.c_str(), O_WRONLY));  // no end of file between two lines
    writer.write(line);                                       // written together with the first

    std::latch started(1);
    std::atomic<bool> has_restarted = false;
    const std::jthread restart([&] {
        started.count_down();
        const ExitLock lock;
        has_restarted = true;
    });
    started.wait();
    EXPECT_FALSE(test::eventually([&] { return has_restarted.load(); }, 100ms));
    pipe.ignore(3'000'000);
    writer.write(line);
    pipe.ignore(1'000'000);
    EXPECT_TRUE(test::eventually([&] { return has_restarted.load(); }));
    pipe.ignore(2'000'000);
}

TEST(Chatlogger, stores_chat_when_the_directory_cannot_be_created) {
    test::TempDir directory;
    replace_file(directory / "file", "");
    const log::Capture log;
    BotGame game{{{.name = "chatlogger",
                   .settings = Json{{"log_dir", (directory / "file/logs").string()}}}}};
    game.join(1, "Rico");
    game.say(1, "hello");
    game.plugins = {};
    EXPECT_THAT(log.text(), HasSubstr("Failed to create chat log directory error="));
    EXPECT_EQ(game.storage->get_chat_messages(10, {}).size(), 1u);
}

TEST(ChatWriter, stores_a_burst_in_order_and_loses_only_a_refused_line) {
    constexpr int line_count = 3000;  // more than the queue holds
    constexpr int refused = 1500;
    test::TempDir directory;
    const log::Capture log;
    BotGame game;
    game.join(1, "Rico");
    std::vector<std::string> expected;
    {
        ChatWriter writer(*game.storage);
        for (int i = 0; i < line_count; ++i) {
            ChatMessage message;
            message.client_id = i == refused ? 999 : game.player(1).id;
            message.message = std::to_string(i);
            if (i != refused) expected.push_back(message.message);
            writer.write({message, 1, directory / "chat"});
        }
    }

    std::vector<std::string> stored;
    for (const ChatMessage& row : game.storage->get_chat_messages(line_count, {})) {
        stored.push_back(row.message);
    }
    std::ranges::reverse(stored);
    EXPECT_EQ(stored, expected);
    EXPECT_THAT(log.text(), HasSubstr("Failed to persist chat message to DB"));
}

TEST(ChatWriter, keeps_the_lines_until_the_store_accepts_them) {
    const test::TempDir directory;
    const std::string file = directory / "bot.db";
    const log::Capture log;
    const auto store = create_storage("sqlite://" + file);
    ChatMessage message;
    message.client_id = store->save_client(Client("GUID", "Rico"));
    sql::SqliteConnection database(file);
    database.run_once(
        "CREATE TRIGGER full BEFORE INSERT ON chat_messages "
        "BEGIN SELECT RAISE(ROLLBACK, 'full'); END");
    const auto stored = [&] { return store->get_chat_messages(200, {}).size(); };
    {
        ChatWriter writer(*store);
        for (int i = 0; i < 100; ++i) writer.write({message, 1, directory.path()});
        ASSERT_TRUE(test::eventually([&] { return log.text().find("full") != std::string::npos; }));
        EXPECT_EQ(stored(), 0u);
        database.run_once("DROP TRIGGER full");
        message.client_id = 0;
        writer.write({message, 1, directory.path(), "GUID-of-a-newcomer"});
    }
    EXPECT_EQ(stored(), 101u);
}

}  // namespace
}  // namespace qv
