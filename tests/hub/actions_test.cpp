#include <unistd.h>

#include <future>

#include "base/directory.h"
#include "base/file_lock.h"
#include "base/text.h"
#include "host/install_layout.h"
#include "host/install_state.h"
#include "net/certificates.h"
#include "running_hub.h"
#include "support/unprivileged.h"

namespace qv::hub {
namespace {

using namespace std::string_literals;
using namespace sync::hub_action;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class HubActions : public test::RunningHub {
protected:
    std::string game_drop_in(const std::string& slug) const {
        return read_file(systemd.unit_dir() / ("urt@" + slug + ".service.d/override.conf"));
    }

    std::vector<std::string> progress_steps() {
        std::vector<std::string> steps;
        for (const Json& event : master.received("progress")) steps.push_back(event["step"]);
        return steps;
    }

    // What the bot knows about its game server.
    sync::UrtInstallState install_state(const std::string& slug) const {
        return host::read_install_state(root / "clients" / slug / "state/urt-install.json").value();
    }

    // The contents of all files of the bots and game servers, and of their drop-ins.
    std::map<std::filesystem::path, std::string> installed_files() const {
        std::map<std::filesystem::path, std::string> files;
        for (const auto& directory : {root / "clients", root / "games", systemd.unit_dir()}) {
            for (const std::string& name : test::list_tree(directory)) {
                if (auto text = try_read_file(directory / name)) files[directory / name] = *text;
            }
        }
        return files;
    }
};

TEST_F(HubActions, installs_a_bot_with_its_game_server) {
    game.rcon_password = "  ";
    const std::string name = "My \"Server\"\n\\ {1}\x7F";
    const Json data = succeed(InstallClient{"My Server", name, game});

    const auto bot = root / "clients/my-server";
    const auto server = root / "games/my-server";
    EXPECT_EQ(data, (Json{{"slug", "my-server"},
                          {"slug_renamed", true},
                          {"server_id", 42},
                          {"client_dir", bot},
                          {"game_server_path", server}}));
    EXPECT_THAT(progress_steps(),
                ElementsAre("slug_normalize", "port_select", "download_game", "mint_cert",
                            "install_game_server", "install_client", "done"));
    EXPECT_THAT(
        systemd.take_sudo_commands(),
        ElementsAre("install -d -m 0755 UNITS/urt@my-server.service.d",
                    "tee UNITS/urt@my-server.service.d/override.conf", "systemctl daemon-reload",
                    "systemctl enable urt@my-server.service",
                    "systemctl start urt@my-server.service",
                    "install -d -m 0755 UNITS/qv-client@my-server.service.d",
                    "tee UNITS/qv-client@my-server.service.d/install.conf",
                    "systemctl daemon-reload", "systemctl restart qv-client@my-server.service",
                    "systemctl enable --now qv-client@my-server.service"));

    const auto config = QuorvaneConfig::from_file(bot / "qv.toml");
    config.validate_for_mode(RunMode::Client);
    EXPECT_EQ(config.client->server_name, name);
    EXPECT_EQ(read_file(config.client->tls_key), "KEY");
    EXPECT_EQ(test::file_mode(config.client->tls_key), 0600u);
    EXPECT_EQ(test::file_mode(bot / "qv.toml"), 0600u);
    EXPECT_EQ(install_state("my-server").service_name, "urt@my-server.service");

    const Json minted = master.received("mint-client-cert").at(0);
    const std::string password = minted["rcon_password"];
    const std::string server_cfg = read_file(minted["server_cfg_path"].get<std::string>());
    EXPECT_THAT(password, testing::MatchesRegex("[0-9a-f]{6}"));
    EXPECT_THAT(server_cfg, HasSubstr(password));
    EXPECT_THAT(server_cfg, HasSubstr("\n// set auth_owners "));
}

TEST_F(HubActions, tells_the_bot_which_game_server_it_has) {
    succeed(InstallClient{"alpha", "^1Night"});
    EXPECT_EQ(install_state("alpha"),
              (sync::UrtInstallState{.slug = "alpha", .install_path = root / "games/alpha"}));
    succeed(InstallGameServer{"alpha", game});
    EXPECT_EQ(install_state("alpha"),
              host::configured_install_state("alpha", root / "games/alpha", game.port,
                                             "urt@alpha.service"));
    const std::uint16_t port = test::BoundUdpPort().number;
    succeed(ReconfigureGameServer{"alpha", port});
    EXPECT_EQ(install_state("alpha").port, port);

    // An earlier version did not record a game server that was installed later.
    std::filesystem::remove(root / "clients/alpha/state/urt-install.json");
    succeed(InstallClient{"alpha", "^1Night"});
    EXPECT_EQ(install_state("alpha").port, port);
    succeed(InstallGameServer{"no-bot", game});
    EXPECT_FALSE(path_exists(root / "clients/no-bot"));

    // Earlier bots named their game servers themselves.
    const sync::UrtInstallState own =
        host::configured_install_state("1night", "/srv/game", 27970, "urt@1night.service");
    host::write_install_state(root / "clients/alpha/state/urt-install.json", own);
    succeed(ReconfigureGameServer{"alpha", port});
    EXPECT_EQ(install_state("alpha"), own);
}

TEST_F(HubActions, a_new_bot_inherits_the_update_channel_and_switch) {
    for (const bool enabled : {false, true}) {
        update_settings.adopt({"production", {}, enabled}, RunMode::Hub, config_dir / "hub.toml");
        succeed(InstallClient{"alpha", "Alpha"});

        const auto path = root / "clients/alpha/qv.toml";
        UpdateSection update = QuorvaneConfig::from_file(path).update;
        update::migrate_legacy_switch(update, path);  // as the bot does when it starts
        EXPECT_EQ(update.channel, "production");
        EXPECT_EQ(update.enabled, enabled);
    }
}

TEST_F(HubActions, the_game_binds_only_a_local_address_and_the_bot_follows_it) {
    const struct {
        std::string typed, address, net_ip_line, rcon_ip;
    } cases[] = {
        {"", "203.0.113.7", "\n// set net_ip", "127.0.0.1"},
        {"198.51.100.1", "198.51.100.1", "\n// set net_ip", "127.0.0.1"},
        {"game.example.org", "game.example.org", "\n// set net_ip", "127.0.0.1"},
        {" 127.0.0.5 ", "127.0.0.5", "\nset net_ip                   \"127.0.0.5\"", "127.0.0.5"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.typed);
        game.public_ip = each.typed;
        succeed(InstallClient{"alpha", "Alpha", game});
        Json minted = master.received("mint-client-cert").back();
        EXPECT_EQ(minted["address"], each.address);
        EXPECT_EQ(minted["rcon_ip"], each.rcon_ip);
        EXPECT_THAT(read_file(root / "games/alpha/q3ut4/server.cfg"), HasSubstr(each.net_ip_line));

        EXPECT_EQ(succeed(ReconfigureGameServer{"alpha", game.port, "127.0.0.6"})["rcon_ip"],
                  "127.0.0.6");
        EXPECT_EQ(succeed(ReconfigureGameServer{"alpha", game.port, "0.0.0.0"})["rcon_ip"],
                  each.rcon_ip);
    }
    EXPECT_EQ(failure(ReconfigureGameServer{"alpha", game.port, "198.51.100.1"}),
              "Invalid net_ip '198.51.100.1': this host does not have that address");
}

TEST_F(HubActions, a_failed_systemd_step_fails_the_installation_which_can_be_repeated) {
    const std::string bot_drop_in = systemd.unit_dir() / "qv-client@alpha.service.d/install.conf";
    const std::string game_drop_in = systemd.unit_dir() / "urt@alpha.service.d/override.conf";
    for (const std::string& step :
         {"tee " + game_drop_in, "systemctl daemon-reload"s, "systemctl enable urt@alpha.service"s,
          "systemctl start urt@alpha.service"s, "tee " + bot_drop_in,
          "systemctl enable --now qv-client@alpha.service"s}) {
        systemd.refuse(step);
        EXPECT_THAT(failure(InstallClient{"Alpha!", "Alpha", game}),
                    StartsWith("sudo " + step + " failed: sudo: a password is required"));
    }
    systemd.refuse("nothing");
    EXPECT_EQ(succeed(InstallClient{"Alpha!", "Alpha", game})["slug"], "alpha");
    EXPECT_TRUE(systemd.is_active("urt@alpha.service"));
    EXPECT_THAT(web.requests(), Contains("GET /game.zip").Times(1));
}

TEST_F(HubActions, a_file_error_names_the_file) {
    for (const char* name : {"clients/alpha/qv.toml", "clients/alpha/certs/client.key",
                             "games/alpha/.qv-incomplete", "games/alpha/q3ut4/server.cfg"}) {
        std::filesystem::remove(root / name);
        create_directory_tree(root / name);
        EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}),
                    HasSubstr((root / name).string() + ": Is a directory"));
        std::filesystem::remove(root / name);
    }
    create_directory_tree(root / "clients/beta");
    for (const char* name : {"games/beta", "clients/beta/certs"}) {
        replace_file(root / name, "");
        EXPECT_THAT(failure(InstallClient{"beta", "Beta", game}),
                    HasSubstr((root / name).string() + ": "));
        std::filesystem::remove(root / name);
    }
}

TEST_F(HubActions, a_repeated_installation_keeps_its_port_and_restarts_both_units) {
    succeed(InstallClient{"My Server", "First", game});
    systemd.take_sudo_commands();

    const test::BoundUdpPort held;
    systemd.set_main_pid("urt@my-server.service", getpid());
    game.port = held.number;
    EXPECT_EQ(succeed(InstallClient{"My Server", "First", game})["slug"], "my-server");
    EXPECT_EQ(master.received("mint-client-cert").back()["port"], held.number);
    EXPECT_THAT(systemd.take_sudo_commands(),
                testing::IsSupersetOf({"systemctl restart qv-client@my-server.service",
                                       "systemctl restart urt@my-server.service"}));
    EXPECT_THAT(progress_steps(), Contains("keep_server_cfg"));
}

TEST_F(HubActions, a_second_server_gets_its_own_slug_and_port) {
    succeed(InstallClient{"My Server", "First", game});
    EXPECT_EQ(succeed(InstallClient{"My  Server!", "Second", game})["slug"], "my-server-2");
    EXPECT_GT(master.received("mint-client-cert").back()["port"], game.port);

    game.hostname = "Third";
    EXPECT_THAT(failure(InstallGameServer{"MY SERVER", game}),
                HasSubstr("claimed by managed instance 'urt@my-server.service'. Try one of: "));
    game.register_systemd = false;
    EXPECT_EQ(succeed(InstallGameServer{"MY SERVER", game})["slug"], "my-server-3");
    EXPECT_THAT(web.requests(), Contains("GET /game.zip").Times(1));
}

TEST_F(HubActions, a_port_that_a_bot_takes_during_the_installation_is_refused) {
    std::future<std::string> error;
    {
        const Descriptor lock = lock_for_replacement(systemd.unit_dir());  // as the bot does
        error = std::async([&] { return failure(InstallClient{"alpha", "Alpha", game}); });
        EXPECT_TRUE(
            test::eventually([&] { return path_exists(root / "games/alpha/q3ut4/server.cfg"); }));
        create_directory_tree(systemd.unit_dir() / "urt@other.service.d");
        replace_file(systemd.unit_dir() / "urt@other.service.d/override.conf",
                     fmt::format("Environment=URT_PORT={}", game.port));
    }
    EXPECT_THAT(error.get(), HasSubstr("claimed by managed instance 'urt@other.service'"));
}

TEST_F(HubActions, a_refused_installation_leaves_nothing_behind) {
    game.max_clients = 1;
    EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}),
                StartsWith("Config validation failed: "));
    game.max_clients = 16;
    game.rcon_password = "two words";
    EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}),
                StartsWith("Config validation failed: rcon_password "));
    EXPECT_THAT(master.received("mint-client-cert"), IsEmpty());

    master.fail_next("mint-client-cert", 1);
    EXPECT_EQ(failure(InstallClient{"alpha", "Alpha"}),
              "mint-client-cert returned 503 Service Unavailable: try later");
    EXPECT_THAT(test::list_tree(root.path()), IsEmpty());
}

TEST_F(HubActions, hostile_slugs_and_addresses_change_nothing) {
    succeed(InstallClient{"alpha", "Alpha", game});
    systemd.take_sudo_commands();
    const auto files = test::list_tree(root.path());

    std::vector<sync::HubAction> actions = {InstallClient{" ", "Blank"},
                                            InstallGameServer{"", game}};
    for (const std::string& slug :
         {""s, "."s, ".."s, ".cache"s, "../games"s, "alpha/"s, (root / "games").string(), "*"s,
          "-x"s, "a b"s, "alpha\n"s, "alpha\0"s, std::string(65, 'a')}) {
        actions.insert(actions.end(), {UninstallClient{slug, true}, RemoveGameServer{slug},
                                       ReconfigureGameServer{slug, game.port}, StartClient{slug},
                                       StopClient{slug}, RestartClient{slug}, GetClientLogs{slug}});
    }
    for (const char* net_ip : {"1.2.3.4\nExecStartPre=+/bin/sh", "1.2.3.4 +quit", "%h", "a\\"}) {
        actions.push_back(ReconfigureGameServer{"alpha", game.port, net_ip});
    }
    actions.push_back(ReconfigureGameServer{"alpha", game.port, "", {"a\nUser=root"}});

    for (const auto& result : perform_all(actions)) EXPECT_FALSE(result.ok) << result.message;
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());
    EXPECT_EQ(test::list_tree(root.path()), files);
}

TEST_F(HubActions, reconfigures_a_server_on_the_port_that_it_holds_itself) {
    succeed(InstallGameServer{"alpha", game});
    const test::BoundUdpPort held;
    const ReconfigureGameServer action{"alpha", held.number, "127.0.0.1", {"+set", "a", "b"}};
    EXPECT_THAT(failure(action), testing::ContainsRegex(" Try one of: [0-9]+, [0-9]+, [0-9]+$"));

    systemd.set_main_pid("urt@alpha.service", getpid());
    EXPECT_EQ(succeed(action)["steps"].back()["message"], "Restarted urt@alpha.service");
    EXPECT_THAT(game_drop_in("alpha"),
                HasSubstr(fmt::format(
                    "net_port {} +set net_ip 127.0.0.1 +exec server.cfg +set a b\n", held.number)));

    systemd.set_main_pid("urt@alpha.service", getpid());
    systemd.take_sudo_commands();
    systemd.refuse("daemon-reload");
    EXPECT_THAT(failure(action),
                StartsWith(R"(Game server alpha reconfigure had errors: {"all_ok":false,)"));
    EXPECT_EQ(systemd.take_sudo_commands().back(), "systemctl daemon-reload");
}

TEST_F(HubActions, leaves_a_service_alone_that_runs_another_game) {
    succeed(InstallGameServer{"alpha", game});
    const ReconfigureGameServer reconfigure{"alpha", test::BoundUdpPort().number};
    game.register_systemd = false;
    EXPECT_THAT(failure(InstallGameServer{"alpha", game}), HasSubstr("is running or starts with"));
    game.register_systemd = true;

    std::filesystem::rename(root / "games", root / "moved");
    std::filesystem::create_directory_symlink("moved", root / "games");
    succeed(reconfigure);
    succeed(InstallGameServer{"alpha", game});

    // As the bot's own page installs it.
    create_directory_tree(root / "elsewhere");
    const std::string drop_in = replace_all(game_drop_in("alpha"), (root / "moved/alpha").native(),
                                            (root / "elsewhere").native());
    replace_file(systemd.unit_dir() / "urt@alpha.service.d/override.conf", drop_in);
    for (const sync::HubAction& action : std::initializer_list<sync::HubAction>{
             reconfigure, InstallGameServer{"alpha", game}, InstallClient{"alpha", "A", game}}) {
        EXPECT_THAT(failure(action), HasSubstr("/elsewhere. Reinstall it on the bot's page"));
    }
    EXPECT_EQ(game_drop_in("alpha"), drop_in);
}

TEST_F(HubActions, controls_a_bot_and_reads_its_journal) {
    succeed(InstallClient{"alpha", "Alpha"});
    EXPECT_EQ(perform(StopClient{"alpha"}).message, "Stopped qv-client@alpha.service");
    EXPECT_FALSE(systemd.is_active("qv-client@alpha.service"));
    succeed(StartClient{"alpha"});
    EXPECT_TRUE(systemd.is_active("qv-client@alpha.service"));
    EXPECT_THAT(failure(RestartClient{"beta"}), HasSubstr("has a bad unit file setting"));
    EXPECT_EQ(succeed(GetClientLogs{"alpha", 50})["logs"],
              "journal: -u qv-client@alpha.service -n 50 --no-pager --output=short-iso\n");
}

TEST_F(HubActions, uninstalls_a_bot_and_its_game_server) {
    succeed(InstallClient{"alpha", "Alpha", game});
    EXPECT_THAT(perform(UninstallClient{"alpha", false}).message, HasSubstr("database was kept"));
    EXPECT_TRUE(path_exists(root / "clients/alpha/qv.toml"));
    EXPECT_FALSE(systemd.is_active("qv-client@alpha.service"));
    EXPECT_FALSE(systemd.is_active("urt@alpha.service"));

    EXPECT_EQ(succeed(UninstallClient{"alpha", true})["game_server_steps"][0]["message"],
              "urt@alpha.service not registered — skipped");
    EXPECT_THAT(test::list_tree(systemd.unit_dir()), ElementsAre("urt@.service"));
    EXPECT_THAT(test::list_tree(root.path()),
                ElementsAre("clients", "games", "games/.cache", "games/.cache/game.zip"));
}

TEST_F(HubActions, keeps_the_game_server_of_an_uninstalled_bot_while_another_uses_it) {
    succeed(InstallClient{"alpha", "Alpha", game});
    succeed(InstallClient{"beta", "Beta"});
    const auto config = root / "clients/beta/qv.toml";
    const std::string log = (root / "games/alpha/q3ut4/games.log").string();
    const std::string text =
        replace_all(read_file(config), "game_log = \"\"", fmt::format("game_log = \"{}\"", log));

    const auto expect_kept = [&](const std::string& using_game) {
        replace_file(config, using_game);
        EXPECT_THAT(perform(UninstallClient{"alpha", true}).message,
                    HasSubstr("'beta' may use it"));
        EXPECT_TRUE(systemd.is_active("urt@alpha.service"));
        EXPECT_TRUE(path_exists(log));
    };
    expect_kept(text);
    expect_kept(text + "mistake");

    // As the bot's own page installs it.
    create_directory_tree(root / "elsewhere");
    const auto move = [&](const std::string& path) {
        return replace_all(path, (root / "games/alpha").native(), (root / "elsewhere").native());
    };
    replace_file(systemd.unit_dir() / "urt@alpha.service.d/override.conf",
                 move(game_drop_in("alpha")));
    expect_kept(move(text));
}

TEST_F(HubActions, a_failed_repetition_changes_neither_the_bot_nor_its_game_server) {
    succeed(InstallClient{"alpha", "Alpha", game});
    for (const char* name : {"clients/alpha/qv.toml", "clients/alpha/certs/client.crt",
                             "games/alpha/Quake3-UrT-Ded.x86_64"}) {
        replace_file(root / name, "in use");
    }
    const auto files = installed_files();
    systemd.take_sudo_commands();
    game.rcon_password = "changed";
    game.port = test::BoundUdpPort().number;
    game.force_download = true;

    const auto marker = root / "games/alpha/.qv-incomplete";
    create_directory_tree(marker);
    EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}), StartsWith("UrT download failed"));
    EXPECT_EQ(installed_files(), files);
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());
    EXPECT_THAT(master.received("mint-client-cert"), testing::SizeIs(1));
    std::filesystem::remove(marker);

    master.fail_next("mint-client-cert", 1);
    EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}), StartsWith("mint-client-cert"));
    EXPECT_EQ(installed_files(), files);

    for (const std::string& step :
         {"tee " + (systemd.unit_dir() / "urt@alpha").string(),
          "systemctl restart urt@alpha.service"s, "systemctl restart qv-client@alpha.service"s}) {
        systemd.refuse(step);
        EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}), HasSubstr(step));
        EXPECT_EQ(installed_files(), files);
    }

    systemd.refuse("nothing");
    game.hostname = "exits";
    EXPECT_THAT(failure(InstallClient{"alpha", "Alpha", game}),
                StartsWith("urt@alpha.service exited right after its start"));
    EXPECT_EQ(installed_files(), files);
    EXPECT_TRUE(systemd.is_active("urt@alpha.service"));
}

TEST_F(HubActions, a_removal_spares_another_users_game_server_with_the_same_slug) {
    succeed(InstallClient{"alpha", "Alpha", game});
    const std::string foreign = replace_all(game_drop_in("alpha"), "User=qv", "User=qv-client");
    replace_file(systemd.unit_dir() / "urt@alpha.service.d/override.conf", foreign);

    succeed(UninstallClient{"alpha", true});
    EXPECT_TRUE(systemd.is_active("urt@alpha.service"));
    EXPECT_EQ(game_drop_in("alpha"), foreign);
    EXPECT_FALSE(path_exists(root / "games/alpha"));
}

TEST_F(HubActions, reports_a_bots_certificate_and_uninstalls_for_no_other) {
    succeed(InstallClient{"alpha", "Alpha", game});
    const auto certificate = master.certificates().issue("bot").certificate;
    const std::string fingerprint = net::cert_fingerprint(certificate);
    replace_file(root / "clients/alpha/certs/client.crt", read_file(certificate));
    systemd.take_sudo_commands();

    EXPECT_THAT(failure(UninstallClient{"alpha", true, "AA:BB"}), HasSubstr("nothing was removed"));
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());
    EXPECT_TRUE(test::eventually([&] {
        return master.received("heartbeat").back()["clients"][0]["cert_fingerprint"] == fingerprint;
    }));

    succeed(UninstallClient{"alpha", true, fingerprint});
    EXPECT_FALSE(path_exists(root / "clients/alpha"));
}

TEST_F(HubActions, starts_neither_an_uninstalled_bot_whose_data_was_kept_nor_a_copy) {
    HubSection settings;
    settings.clients_root = root / "clients";
    const ClientManager clients(settings, systemd.unit_dir());
    succeed(InstallClient{"alpha", "Alpha"});
    succeed(UninstallClient{"alpha", false});
    systemd.take_sudo_commands();

    clients.refresh_drop_ins();
    clients.restart_all();
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());

    succeed(InstallClient{"alpha", "Alpha"});
    EXPECT_THAT(clients.list_installed_slugs(), ElementsAre("alpha"));
    systemd.take_sudo_commands();

    const auto directory = root / "clients/alpha";
    std::filesystem::copy(directory, root / "clients/alpha.backup",
                          std::filesystem::copy_options::recursive);
    clients.refresh_drop_ins();
    clients.restart_all();
    EXPECT_THAT(systemd.take_sudo_commands(),
                ElementsAre("systemctl restart qv-client@alpha.service"));
}

TEST_F(HubActions, a_removal_goes_on_after_a_failed_step) {
    succeed(InstallGameServer{"alpha", game});
    systemd.refuse("stop");
    std::filesystem::remove(systemd.unit_dir() / "urt@.service");

    const std::string prefix = "Game server alpha removal had errors: ";
    const std::string message = failure(RemoveGameServer{"alpha"});
    ASSERT_THAT(message, StartsWith(prefix));
    const Json report = Json::parse(message.substr(prefix.size()));
    std::vector<bool> outcomes;
    for (const Json& step : report["steps"]) outcomes.push_back(step["ok"]);
    EXPECT_THAT(outcomes, ElementsAre(false, true, true, true, true));
    EXPECT_FALSE(path_exists(root / "games/alpha"));
}

TEST_F(HubActions, a_partly_removed_game_does_not_pass_for_a_whole_one) {
    const auto directory = root / "games/alpha";
    const auto locked = directory / "q3ut4/locked";
    create_directory_tree(locked);
    replace_file(locked / "map.pk3", "");
    for (const auto& path : {root / "games", directory, directory / "q3ut4"}) {
        std::filesystem::permissions(path, std::filesystem::perms(0777));
    }
    std::filesystem::permissions(locked, std::filesystem::perms(0555));

    HubSection settings;
    settings.urt_install_root = root / "games";
    const GameServerManager games(settings, {systemd.unit_dir(), {}, {}});
    test::run_unprivileged([&] { EXPECT_FALSE(games.remove("alpha").back().ok); });
    std::filesystem::permissions(locked, std::filesystem::perms(0755));
    EXPECT_TRUE(path_exists(locked / "map.pk3"));
    EXPECT_FALSE(host::has_game_files(directory));
}

TEST_F(HubActions, suggests_a_free_port) {
    const test::BoundUdpPort taken;
    EXPECT_EQ(succeed(SuggestPort{game.port})["suggested"], game.port);
    EXPECT_GT(succeed(SuggestPort{taken.number})["suggested"], taken.number);
}

}  // namespace
}  // namespace qv::hub
