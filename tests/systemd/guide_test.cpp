#include <gmock/gmock.h>

#include <thread>

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "base/thread.h"
#include "support/game_server.h"
#include "support/paths.h"
#include "test_host.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

// Runs the commands of docs/operating.md as they stand there.
class OperatingGuide : public TestHost {
protected:
    static inline const std::string hub_bot = "/var/lib/quorvane/hub/clients/a";
    static inline const std::string lone_bot = "/var/lib/quorvane/qv-b";

    // The first paragraph that contains the text.
    static std::string commands(std::string_view text) {
        const std::string guide = read_file(source_dir() + "/docs/operating.md");
        const std::size_t position = guide.find(text);
        if (position == std::string::npos) throw Error("the guide has no '{}'", text);
        const std::size_t begin = guide.rfind("\n\n", position);
        return guide.substr(begin, guide.find("\n\n", position) + 1 - begin);
    }

    // The id of the newest entry of that name in a list of hubs or servers, once it is online.
    std::string await_online(const std::string& list, const std::string& name) const {
        Json newest;
        await(name + " to be online", [&] {
            const Json answer = successful(api.get("/" + list));
            for (const Json& entry : answer.is_array() ? answer : answer.at(list)) {
                if (entry.at("name") != name) continue;
                if (newest.is_null() || entry.at("id") >= newest.at("id")) newest = entry;
            }
            return !newest.is_null() && newest.at("status") == "online";
        });
        return newest.at("id").dump();
    }

    // Returns the bot's path in the API.
    std::string install_hub_bot(Json options = Json::object()) const {
        const std::string hub = "/hubs/" + await_online("hubs", "testhost");
        options.update({{"slug", "a"}, {"server_name", "a"}});
        const std::string action = successful(api.post(hub + "/clients", options)).at("action_id");
        await("the bot's installation",
              [&] { return successful(api.get(hub + "/actions/" + action)).at("done") == true; });
        return "/servers/" + await_online("servers", "a");
    }

    // A game server whose log is readable on the host.
    std::unique_ptr<GameServer> start_game(const std::string& log) const {
        create_directories(file(log).parent_path());
        return std::make_unique<GameServer>(
            GameServerOptions{.password = "secret", .log = file(log)});
    }

    void configure_bot(const std::string& server, const GameServer& game,
                       const std::string& log) const {
        successful(api.put(server + "/config", {{"address", "localhost"},
                                                {"port", game.port()},
                                                {"rcon_password", "secret"},
                                                {"game_log", log}}));
    }

    // Starts a game server with one player and waits until the bot has stored the player.
    std::unique_ptr<GameServer> connect_game(const std::string& server, const std::string& database,
                                             const std::string& player) const {
        const std::string log = "/srv/" + player + "/games.log";
        auto game = start_game(log);
        game->join(3, {.name = player, .guid = fmt::format("GUID-{}", player), .team = Team::Red});
        configure_bot(server, *game, log);
        await(player + " in " + database, [&] {
            return query(database, "SELECT count(*) FROM clients WHERE name = '" + player + "'") ==
                   "1";
        });
        return game;
    }

    std::string query(const std::string& database, const std::string& sql) const {
        return std::string(
            trim(run({"sqlite3", "-readonly", database, ".timeout 30000", sql}).output));
    }
};

TEST_F(OperatingGuide, moves_the_files_of_a_trial_into_the_service) {
    const auto await_web = [&] {
        await("the web interface", [&] { return api.get("/version").status == 200; });
    };
    const std::string readme = read_file(source_dir() + "/README.md");
    const std::size_t begin = readme.find("[quorvane]");
    run({"tee", "/root/quorvane.toml"}, readme.substr(begin, readme.find("```", begin) - begin));
    shell("cd /root; systemd-run --unit trial --same-dir /srv/beta/quorvane quorvane.toml");
    await_web();
    shell("systemctl stop trial");

    install("standalone");
    shell("cd /root" + replace_all(commands("<quorvane.db"), "GAME_USER", "qv-standalone"));
    await_web();
    api.sign_in("admin", std::string(trim(read_file(file("/root/initial-admin-password")))));
}

TEST_F(OperatingGuide, takes_a_standalone_bot_into_a_fleet) {
    const std::string log = "/srv/game/games.log";
    const auto game = start_game(log);
    const auto join = [&](int slot, const std::string& name) {
        game->join(slot, {.name = name, .guid = "GUID-" + name});
    };
    const auto count_replies = [&](const std::string& text) {
        const std::vector<std::string> shown = game->shown_messages();
        return std::ranges::count_if(
            shown, [&](const std::string& line) { return line.find(text) != line.npos; });
    };
    const auto run_command = [&](const std::string& command, const std::string& reply) {
        // The bot may not read the log yet. Its replies to a player who floods the chat can be
        // lost.
        await(reply, [&, polls = 0]() mutable {
            if (count_replies(reply) == 0 && polls++ % 20 == 0) game->say(1, command);
            return count_replies(reply) > 0;
        });
    };
    join(1, "Boss");
    join(2, "Helper");
    join(3, "Cheat");
    join(4, "Rude");
    install("standalone");
    shell(fmt::format(R"(sed -i 's|^port = 27960|port = {}\ngame_log = "{}"|
                                 s/^rcon_password.*/rcon_password = "secret"/' \
                             /var/lib/quorvane/standalone/qv.toml
                         systemctl restart quorvane-standalone)",
                      game->port(), log));
    run_command("!iamgod", "You are now");
    run_command("!putgroup Helper mod", "in the group");
    run_command("!ban Cheat", "Banned ^3Cheat");
    run_command("!tempban Rude 1d", "Banned ^3Rude");

    shell(commands("disable --now quorvane-standalone"));
    install_master();
    shell("useradd urt");
    EXPECT_THAT(try_install("client --name b --user urt " + pairing_options()).output,
                HasSubstr("Take a standalone bot along"));
    const std::string server = "/servers/" + await_online("servers", "b");
    std::string copy = "cd /root" + commands("old=");
    for (const auto& [placeholder, value] :
         {std::pair("OLD_USER", "qv-standalone"), {"GAME_USER", "urt"}, {"NAME", "b"}}) {
        copy = replace_all(copy, placeholder, value);
    }
    shell(copy);
    configure_bot(server, *game, log);

    // As at a reboot, only enabled services start again.
    shell("systemctl isolate rescue.target; systemctl isolate default.target");
    EXPECT_FALSE(is_active("quorvane-standalone"));
    shell("uninstall-qv.sh quorvane-standalone -y");
    const std::size_t kicks = game->kicked_guids().size();
    join(3, "Cheat");
    join(4, "Rude");
    await("both bans", [&] { return game->kicked_guids().size() == kicks + 2; });
    game->say(1, "!leveltest");
    game->say(2, "!leveltest");
    await("the reply", [&] { return count_replies("Helper ^7is Moderator") > 0; });
    EXPECT_EQ(count_replies("Boss ^7is Super Admin"), 1);
}

TEST_F(OperatingGuide, moves_a_hub_with_a_game_server_to_a_new_host) {
    write_game_archive();
    install_master();
    install("hub " + pairing_options());
    const std::string server = install_hub_bot({{"game_server", game_settings("")}});
    const std::string files =
        "cat /var/lib/quorvane/hub/urbanterror/a/q3ut4/{server.cfg,mapcycle.txt}";
    shell("echo ut4_abbey >>/var/lib/quorvane/hub/urbanterror/a/q3ut4/mapcycle.txt");
    const std::string before = shell(files);

    const std::string bot = "cd /root" + replace_all(commands("unit=qv-client@"), "SLUG", "a");
    const std::string game = "cd /root" + replace_all(commands("game=urt@"), "SLUG", "a");
    const std::string hub = commands("hub.tar");
    const std::size_t hub_restore = hub.find("sudo -u qv-hub tar -C /var/lib/quorvane/hub -x");
    shell(bot + commands(".backup"));
    shell("cd /root" + hub.substr(0, hub_restore));
    shell(game + commands("$game.new"));

    shell("uninstall-qv.sh quorvane-hub -y --remove-gameserver");
    install("hub " + pairing_options());
    const std::string unused = install_hub_bot();
    shell(bot + commands("<$unit.tar"));
    shell("cd /root; " + hub.substr(hub_restore));
    shell(game + commands("sudo -u $user mkdir"));
    await("the game server", [&] {
        return api.get(server + "/cvar/g_gravity").body.find("800") != std::string::npos;
    });
    EXPECT_EQ(shell(files), before);
    successful(api.del(unused));
    EXPECT_TRUE(is_active("qv-client@a"));
}

TEST_F(OperatingGuide, pairs_a_hub_and_a_client_again_with_their_databases) {
    const std::string databases[] = {hub_bot + "/qv.db", lone_bot + "/quorvane.db"};
    const auto pair_and_play = [&](const std::string& player) {
        install("hub " + pairing_options());
        install("client --name b " + pairing_options());
        const std::vector servers = {install_hub_bot(), "/servers/" + await_online("servers", "b")};
        for (const int i : {0, 1})
            connect_game(servers[i], databases[i], player + std::to_string(i));
        return servers;
    };
    install_master();
    const std::vector<std::string> old_records = pair_and_play("Before");

    const std::string rename = commands("sudo mv -T");
    shell("rm /var/lib/quorvane/master/certs/ca.key");
    for (const char* directory : {"/master/", "/hub/", "/qv-b/"}) {
        shell(replace_all(rename, "/hub/", directory));
    }
    install_master();
    pair_and_play("After");

    for (const std::string& database : databases) {
        EXPECT_EQ(query(database, "SELECT count(*) FROM clients WHERE name LIKE 'Before%'"), "1");
    }
    for (const std::string& record : old_records) {
        const std::string warning = successful(api.del(record)).at("warning");
        EXPECT_THAT(warning, testing::Not(HasSubstr("sudo"))) << "would remove the new service";
    }
}

TEST_F(OperatingGuide, backs_up_and_restores_a_busy_bot) {
    install_master();
    install("hub " + pairing_options());
    const std::string server = install_hub_bot();
    const std::string database = hub_bot + "/qv.db";
    const auto game = connect_game(server, database, "Rico");
    std::jthread players([&](const std::stop_token& stop) {
        for (int i = 0; sleep_for(std::chrono::milliseconds(20), stop); ++i) {
            game->join(4, {.name = "Guest", .guid = fmt::format("{:032X}", i + 1)});
            game->say(4, "hello");
            game->leave(4);
        }
    });
    const auto count_players = [&](const std::string& path) {
        return parse_number<int>(query(path, "SELECT count(*) FROM clients")).value_or(0);
    };
    await("the first guests", [&] { return count_players(database) > 2; });

    // The paragraph's last line, which takes effect, names a hub's bot.
    const std::string service = "cd /root" + replace_all(commands("unit=qv-client@"), "SLUG", "a");
    replace_file(file(hub_bot + "/backup.db"), "left behind by an interrupted backup");
    for (int i = 0; i < 26; ++i) {
        shell(service + commands(".backup") + "tar -xf $unit.tar backup.db");
        EXPECT_EQ(query("/root/backup.db", "PRAGMA integrity_check"), "ok");
    }
    EXPECT_FALSE(path_exists(file(hub_bot + "/backup.db")));
    const int saved = count_players("/root/backup.db");
    EXPECT_GT(saved, 2);
    players = {};

    shell(fmt::format("cd {}; rm -r certs; echo damaged | tee qv.toml qv.db", hub_bot));
    shell(service + commands("<$unit.tar"));
    EXPECT_GE(count_players(database), saved);
    await("the restored bot", [&] {
        return api.get(server + "/cvar/g_gravity").body.find("800") != std::string::npos;
    });

    shell("cd /root" + commands("hub.tar"));
    EXPECT_EQ(shell("stat -c %a /root/hub.tar"), "600");
    EXPECT_TRUE(is_active("quorvane-hub"));

    shell("echo game >/root/UrbanTerror434_full.zip; cd /root" + commands("cache="));
    EXPECT_EQ(shell("stat -c %U:%s /var/lib/quorvane/hub/urbanterror/.cache/*.zip"), "qv-hub:5");
}

}  // namespace
}  // namespace qv::test
