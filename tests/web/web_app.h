#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/password.h"
#include "model/accounts.h"
#include "parsers/urbanterror/urban_terror_parser.h"
#include "storage/create_storage.h"
#include "support/game_server.h"
#include "support/temp_dir.h"
#include "sync/master/master.h"
#include "web/router.h"

namespace qv::web {

// The web interface of a bot with a simulated game server, called without a network. Example:
//
//     WebApp app;
//     EXPECT_EQ(app.as("admin").post("/api/v1/server/say", R"({"message": "hi"})").status, 200);
class WebApp {
public:
    enum class Mode { Standalone, Master };

    explicit WebApp(Mode mode = Mode::Standalone, QuorvaneConfig start_config = {},
                    const std::string& database = ":memory:")
        : mode_(mode),
          storage(create_storage("sqlite://" + database)),
          config(std::move(start_config)) {}

    // Signed in with that role as the account "ann", whose id is 1 in an empty store.
    WebApp& as(std::string_view role) {
        if (!storage->get_admin_user("ann")) add_user("ann", "ann's password");
        AdminUser user = *storage->get_admin_user("ann");
        user.role = role;
        authorization = "Bearer " + state.tokens.issue(user);
        return *this;
    }

    Response send(std::string method, std::string path, std::string body = {},
                  std::string content_type = "application/json") const {
        net::Request request{.method = std::move(method), .path = std::move(path)};
        const auto mark = request.path.find('?');
        if (mark != std::string::npos) {
            request.query = request.path.substr(mark + 1);
            request.path.resize(mark);
        }
        if (!authorization.empty()) request.headers.push_back({"authorization", authorization});
        if (!content_type.empty()) request.headers.push_back({"content-type", content_type});
        request.body = std::move(body);
        request.peer_address = "192.0.2.9";
        return router.handle(request);
    }
    Response get(std::string path) const { return send("GET", std::move(path)); }
    Response post(std::string path, std::string body) const {
        return send("POST", std::move(path), std::move(body));
    }
    Response put(std::string path, std::string body) const {
        return send("PUT", std::move(path), std::move(body));
    }

    Storage::Id add_user(const std::string& name, const std::string& password,
                         const std::string& role = "admin") {
        AdminUser user;
        user.username = name;
        user.password_hash = hash_password(password, password_cost);
        user.role = role;
        return storage->save_admin_user(user);
    }

private:
    static constexpr int password_cost = 4;  // the lowest that bcrypt accepts
    Mode mode_;

public:
    test::TempDir directory;
    test::GameServer server;
    RconClient rcon = server.unpaced_client();
    std::unique_ptr<Storage> storage;
    GameState game{"iourt43"};
    EventRegistry registry;
    UrbanTerrorParser parser{rcon, registry};
    Clients clients;
    BotContext bot{rcon, *storage, game, registry, parser, clients, [](Event) { return true; }};
    QuorvaneConfig config;
    const BotContext* const own_bot = mode_ == Mode::Standalone ? &bot : nullptr;
    // In master mode a test plays the bots and hubs through `bot_requests` and `hub_actions`.
    sync::Master master{*storage};
    LiveFeed live_feed{own_bot};
    AppState state{.config = config,
                   .config_path = directory / "quorvane.toml",
                   .storage = *storage,
                   .bot_context = own_bot,
                   .master = mode_ == Mode::Master ? &master : nullptr,
                   .tokens = Tokens("test secret"),
                   .live_feed = live_feed,
                   .password_cost = password_cost,
                   .dummy_password_hash = hash_password("dummy", password_cost)};
    Router router{state};
    std::string authorization;
};

}  // namespace qv::web
