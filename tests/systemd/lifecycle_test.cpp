#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "test_host.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

constexpr const char* exiting_server = "#!/bin/sh\nsleep 1\n";

// A master, with a hub or a client bot on the same host.
class Lifecycle : public TestHost {
protected:
    void install_hub() const {
        pair_hub_with_typed_key();
        shell(
            "sed -i 's/^heartbeat_interval.*/heartbeat_interval = 5/' "
            "/var/lib/quorvane/hub/qv.toml");
        install("hub");  // a second run restarts the hub and does not pair it again
    }

    // Runs the command that the page shows, and types the key while an ordinary user looks for it.
    void pair_hub_with_typed_key() const {
        const std::string key = successful(api.post("/pairing/enable")).at("token");
        const std::string command =
            fmt::format("curl -fsSL {}/install-qv.sh | sudo bash -s -- hub --master {}", update_url,
                        master_url);
        const ProcessResult result = run({"bash", "-ec", R"sh(
            cd "$(mktemp -d)"
            chmod 755 .
            cat >key
            mkfifo keyboard
            runuser -u nobody -- bash -c 'until [ -e paired ]; do
                grep -lFf key /proc/[0-9]*/cmdline; done' 2>/dev/null &
            script -qfec "$1" screen <keyboard >/dev/null &
            exec {keyboard}>keyboard
            until grep -q "quick-connect key:" screen; do sleep 0.1; done
            cat key >&$keyboard
            wait $! || cat screen
            touch paired
            wait
            ! journalctl | grep -Ff key)sh",
                                          "bash", command},
                                         key + '\n');
        EXPECT_EQ(result.status, 0) << result.errors;
        EXPECT_EQ(result.output, "");
    }

    // Waits for the result of an action that the hub "1" has accepted.
    Json result_of(const ApiResponse& accepted) const {
        const std::string action_id = successful(accepted).at("action_id");
        Json result;
        await("the hub's result", [&] {
            result = successful(api.get("/hubs/1/actions/" + action_id)).at("result");
            return !result.is_null();
        });
        return result;
    }

    // The data of an action that must succeed.
    Json finish(const ApiResponse& accepted) const {
        const Json result = result_of(accepted);
        if (result.at("ok") != true) throw Error("the action failed: {}", result.dump());
        return result.at("data");
    }

    // Through the server's own page.
    void install_game(const std::string& server, const Json& game) const {
        successful(api.post(server + "/wizard/install", game));
        await_game(server);
    }

    void await_game(const std::string& server) const {
        await("the installation", [&] {
            const Json status = successful(api.get(server + "/install-status"));
            if (status.at("data").value("stage", "") == "error") throw Error(status.dump());
            return status.at("response_type") == "InstallComplete";
        });
    }

    void await_chat_from(const std::string& server, int port) const {
        const std::string line = fmt::format("playing on port {}", port);
        await(line, [&] { return api.get(server + "/chat").body.find(line) != std::string::npos; });
    }

    void await_rcon(const std::string& server) const {
        await("an answer from the game server", [&] {
            return api.get(server + "/cvar/g_gravity").body.find("800") != std::string::npos;
        });
    }

    void kick_the_player(const std::string& server, const std::string& install_path) const {
        const auto log = file(install_path + "/q3ut4/games.log");
        const std::size_t start = read_file(log).size();
        successful(api.post(server + "/kick", {{"cid", "3"}, {"reason", "camping"}}));
        await("the kick", [&] {
            return read_file(log).find("ClientDisconnect: 3", start) != std::string::npos;
        });
    }

    void await_inventory(const std::string& expected) const try {
        await("the removal", [&] { return inventory() == expected; });
    } catch (const Error& error) {
        EXPECT_EQ(inventory(), expected) << error.what();
    }
};

TEST_F(Lifecycle, of_a_hub_with_its_bots_and_game_servers) {
    write_game_archive();
    install_master();
    const std::string before = inventory();
    install_hub();
    EXPECT_EQ(successful(api.get("/hubs")).size(), 1u);

    const std::string name = "^1Night ^7shift";
    const Json request = {
        {"slug", "ctf-1"}, {"server_name", name}, {"game_server", game_settings("")}};
    const ApiResponse accepted = api.post("/hubs/1/clients", request);
    EXPECT_EQ(api.post("/hubs/1/clients", request).status, 409) << "another administrator";
    const Json installed = finish(accepted);
    const std::string server = "/servers/" + installed.at("server_id").dump();
    await_chat_from(server, 27960);

    finish(api.post("/hubs/1/clients/ctf-1/reconfigure-game-server",
                    {{"port", 27970}, {"extra_args", {"+set", "motd", "100%h"}}}));
    EXPECT_THAT(shell("ps -o args= -u qv-hub"), HasSubstr("+set motd 100%h"));
    await_chat_from(server, 27970);
    await_rcon(server);

    for (const std::string action : {"stop", "start"}) {
        const Json result =
            successful(api.post("/hubs/1/clients/ctf-1/action", {{"action", action}}));
        EXPECT_EQ(result.at("ok"), true) << result;
        EXPECT_EQ(is_active("qv-client@ctf-1"), action == "start");
    }

    // Two bots with the same name get their game servers from their own pages at the same time.
    std::vector<std::string> pages;
    for (const char* slug : {"ctf-2", "ctf-3"}) {
        const Json twin =
            finish(api.post("/hubs/1/clients", {{"slug", slug}, {"server_name", name}}));
        pages.push_back("/servers/" + twin.at("server_id").dump());
    }
    const auto install_as_suggested = [&](bool again) {
        for (const std::string& page : pages) {
            const Json state = successful(api.get(page + "/wizard/suggest")).at("data").at("state");
            Json game = game_settings(state.at("install_path"));
            game["port"] = state.value("port", 27980);
            game["force_download"] = again;
            successful(api.post(page + "/wizard/install", game));
        }
        for (const std::string& page : pages) await_game(page);
    };
    install_as_suggested(false);
    pages.push_back(server);
    install_as_suggested(true);
    for (const std::string& page : pages) {
        successful(api.post(page + "/wizard/service/restart"));
        await_rcon(page);
    }
    pages.pop_back();
    for (const std::string& twin : pages) EXPECT_EQ(api.del(twin).status, 204);
    EXPECT_EQ(shell("find /etc/systemd /var/lib/quorvane -name 'urt@*.d' -o -name q3ut4"),
              "/etc/systemd/system/urt@ctf-1.service.d\n"
              "/var/lib/quorvane/hub/urbanterror/ctf-1/q3ut4");
    await_rcon(server);

    // The second bot is still installed when the hub is deleted.
    const ApiResponse second =
        api.post("/hubs/1/clients",
                 {{"slug", "ts"}, {"server_name", "TS"}, {"game_server", game_settings("")}});
    finish(api.del("/hubs/1/clients/ctf-1?remove_data=true"));
    finish(second);
    await("the bot's record to go", [&] { return api.get(server).status == 404; });
    EXPECT_EQ(shell("find /etc/systemd /var/lib/quorvane -name '*ctf-1*'"), "");
    EXPECT_TRUE(is_active("urt@ts"));

    // A hub whose record was deleted returns as a new one, and removes the bot as well.
    shell(R"(systemctl stop quorvane-hub
             sqlite3 -cmd '.timeout 30000' /var/lib/quorvane/master/quorvane.db 'DELETE FROM hubs'
             systemctl start quorvane-hub)");
    await("the hub's bot", [&] {
        const ApiResponse page = api.get("/hubs/2");
        return page.status == 200 && page.json().at("installed_bots") == 1;
    });

    EXPECT_EQ(api.del("/hubs/2").status, 204);
    await_inventory(before);
    EXPECT_EQ(successful(api.get("/hubs")), Json::array());
}

TEST_F(Lifecycle, of_a_pinned_hub_without_a_public_address) {
    write_game_archive();
    install_master();
    install("hub " + pairing_options());
    shell(R"(cd /var/lib/quorvane
             sed -i 's/^heartbeat_interval.*/heartbeat_interval = 5/' hub/qv.toml
             sed -i 's/^channel.*/channel = "production"/' master/qv.toml
             systemctl restart quorvane-master)");
    await("the master", [&] { return api.get("/version").status == 200; });
    shell("systemctl restart quorvane-hub");
    successful(api.put("/hubs/1/update-channel", {{"channel", "production"}}));
    await("the hub's new channel", [&] {
        return run({"grep", "-q", "^channel.*production", "/var/lib/quorvane/hub/qv.toml"})
                   .status == 0;
    });

    // From now on the beta channel offers another build, which is one byte longer.
    const std::string executable = "/var/lib/quorvane/hub/quorvane";
    shell(R"(cd /srv/beta
             old=$(sha256sum quorvane | head -c 64)
             echo >>quorvane
             new=$(sha256sum quorvane | head -c 64)
             sed -i -E "s/$old/$new/; s/(size.: ).*/\1$(stat -c %s quorvane)/" latest.json
             sed -i -E 's/-[0-9]{14}"/-20990101000000"/' latest.json)");
    const auto size = std::filesystem::file_size(file(executable));

    Json game = game_settings("");
    game["public_ip"] = "";
    const Json installed = finish(api.post(
        "/hubs/1/clients", {{"slug", "ctf"}, {"server_name", "CTF"}, {"game_server", game}}));
    const std::string server = "/servers/" + installed.at("server_id").dump();
    await("the bot", [&] { return successful(api.get(server)).at("status") == "online"; });
    EXPECT_EQ(std::filesystem::file_size(file(executable)), size);
    EXPECT_EQ(successful(api.get(server)).at("update_channel"), "production");

    await_chat_from(server, 27960);
    kick_the_player(server, installed.at("game_server_path"));
    EXPECT_THAT(shell("grep ^channel /var/lib/quorvane/hub/clients/ctf/qv.toml"),
                HasSubstr("production"));
}

class RepeatedInstallation : public Lifecycle {
protected:
    static constexpr const char* game_path = "/var/lib/quorvane/hub/urbanterror/ctf";

    Json install_bot(bool force_download = false) const {
        Json game = game_settings("");
        game["rcon_password"] = fmt::format("secret{}", ++attempts_);
        game["force_download"] = force_download;
        return result_of(api.post(
            "/hubs/1/clients", {{"slug", "ctf"}, {"server_name", "CTF"}, {"game_server", game}}));
    }

    std::string failure_of_forced_download() const {
        shell("rm -rf /var/lib/quorvane/hub/urbanterror/.cache");
        const Json result = install_bot(true);
        EXPECT_EQ(result.at("ok"), false) << result;
        return result.at("message");
    }

    std::string game_state() const {
        return shell(
            "systemctl show -p UnitFileState,ActiveState,MainPID urt@ctf; "
            "stat -c %a " +
            std::string(game_path) + "/Quake3-UrT-Ded.x86_64");
    }

    void expect_only_the_record_to_go(const std::string& dead, const std::string& live) const {
        const std::string game = shell("systemctl show -p MainPID urt@ctf");
        EXPECT_EQ(api.del(dead).status, 204);
        EXPECT_EQ(api.get(dead).status, 404);
        // The hub runs its actions in order, so a removal would have come before this one.
        EXPECT_EQ(successful(api.post("/hubs/1/clients/ctf/action", {{"action", "start"}}))["ok"],
                  true);
        await_rcon(live);
        EXPECT_EQ(shell("systemctl show -p MainPID urt@ctf"), game);
        EXPECT_EQ(successful(api.get("/servers")).at("servers").size(), 1u);
    }

private:
    mutable int attempts_ = 0;
};

TEST_F(RepeatedInstallation, spares_the_live_server_when_it_fails_or_its_records_are_deleted) {
    install_master();
    install_hub();
    EXPECT_THAT(install_bot().at("message"), HasSubstr("UrT download failed"));
    EXPECT_EQ(successful(api.get("/servers")).at("servers"), Json::array());

    write_game_archive();
    ASSERT_EQ(install_bot().at("ok"), true);
    const std::string first = "/servers/1";
    await_rcon(first);
    finish(api.post("/hubs/1/clients/ctf/reconfigure-game-server", {{"port", 27970}}));
    await_chat_from(first, 27970);
    await("the new port", [&] { return successful(api.get(first)).at("port") == 27970; });
    await_rcon(first);

    // No mirror answers.
    std::filesystem::remove(file(game_archive_path));
    const std::string running = game_state();
    EXPECT_THAT(failure_of_forced_download(), HasSubstr("UrT download failed"));
    EXPECT_EQ(game_state(), running);
    kick_the_player(first, game_path);

    // The new game does not start, or exits after a second.
    for (const auto& [executable, error, record] :
         {std::tuple("damaged", "systemctl restart urt@ctf.service failed", "/servers/2"),
          {exiting_server, "urt@ctf.service exited right after its start", "/servers/3"}}) {
        write_game_archive(executable);
        EXPECT_THAT(failure_of_forced_download(), HasSubstr(error));
        await_rcon(first);
        kick_the_player(first, game_path);
        expect_only_the_record_to_go(record, first);
    }

    // A stopped server stays stopped.
    shell("systemctl disable --now urt@ctf");
    const std::string stopped = game_state();
    EXPECT_THAT(failure_of_forced_download(), HasSubstr("exited right after its start"));
    EXPECT_EQ(game_state(), stopped);
    std::filesystem::remove(file(game_archive_path));
    EXPECT_THAT(failure_of_forced_download(), HasSubstr("UrT download failed"));
    EXPECT_EQ(game_state(), stopped);
    shell("systemctl enable --now urt@ctf");
    expect_only_the_record_to_go("/servers/4", first);

    // The game server is restarted, but its bot cannot be configured. The bot is then stopped, and
    // the master restarted.
    shell("chmod a-w /var/lib/quorvane/hub/clients/ctf/certs");
    ASSERT_EQ(install_bot().at("ok"), false);
    shell("chmod u+w /var/lib/quorvane/hub/clients/ctf/certs");
    shell("systemctl stop qv-client@ctf; systemctl restart quorvane-master");
    await("the master", [&] { return api.get("/version").status == 200; });
    expect_only_the_record_to_go("/servers/5", first);

    // The old record is deleted before the hub reports the new certificate.
    ASSERT_EQ(install_bot().at("ok"), true);
    expect_only_the_record_to_go(first, "/servers/6");

    EXPECT_EQ(api.del("/servers/6").status, 204);
    EXPECT_EQ(shell("find /etc/systemd /var/lib/quorvane -name '*ctf*'"), "");
}

TEST_F(Lifecycle, of_a_hub_whose_update_address_is_plain_http) {
    install_master();
    const std::string before = inventory();
    install_hub();
    finish(api.post("/hubs/1/clients", {{"slug", "ctf"}, {"server_name", "CTF"}}));
    shell(R"(sed -i 's|^url = .*|url = "http://updates.invalid"|' /var/lib/quorvane/master/qv.toml
             grep -q updates.invalid /var/lib/quorvane/master/qv.toml
             systemctl restart quorvane-master)");
    await("the master", [&] { return api.get("/version").status == 200; });

    shell("mv /etc/sudoers.d/qv-hub-self-removal /root");
    const ApiResponse refused = api.del("/hubs/1");
    EXPECT_EQ(refused.status, 409) << refused.body;
    EXPECT_TRUE(is_active("qv-client@ctf"));

    shell("mv /root/qv-hub-self-removal /etc/sudoers.d");
    EXPECT_EQ(api.del("/hubs/1").status, 204);
    await_inventory(before);
}

TEST_F(Lifecycle, of_a_client_bot_without_a_hub) {
    shell("mount -t tmpfs -o size=400M tmpfs /tmp");
    write_game_archive();
    install_master();
    const std::string before = inventory();
    install("client --name 'Night \"shift\"' " + pairing_options());
    install("--add-urt");

    const std::string server = "/servers/1";
    const Json defaults = successful(api.get(server + "/wizard/suggest")).at("data");
    EXPECT_EQ(defaults.at("scaffolding_present"), true);
    Json game = game_settings(defaults.at("suggested_install_path"));
    game["public_ip"] = "203.0.113.7";  // as behind NAT
    install_game(server, game);

    successful(api.post(server + "/wizard/service/start"));
    EXPECT_TRUE(is_active("urt@night-shift"));
    await_chat_from(server, 27960);
    kick_the_player(server, game.at("install_path"));

    // A repetition leaves the restart to the operator.
    game["force_download"] = true;
    const std::string running = shell("systemctl show -p MainPID urt@night-shift");
    install_game(server, game);
    EXPECT_EQ(shell("systemctl show -p MainPID urt@night-shift"), running);
    successful(api.post(server + "/wizard/service/restart"));
    EXPECT_EQ(successful(api.get(server)).at("port"), 27960);
    await_rcon(server);
    kick_the_player(server, game.at("install_path"));

    successful(api.post(server + "/wizard/service/stop"));
    EXPECT_FALSE(is_active("urt@night-shift"));

    EXPECT_EQ(api.del(server).status, 204);
    await_inventory(before);
}

}  // namespace
}  // namespace qv::test
