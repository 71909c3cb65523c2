#include <gmock/gmock.h>
#include <unistd.h>

#include <latch>

#include "base/directory.h"
#include "base/file.h"
#include "host/install_state.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "storage/storage.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/game_host.h"
#include "support/no_new_threads.h"
#include "sync/handlers/dispatch.h"
#include "sync/handlers/wizard.h"

namespace qv::sync {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class Installation : public testing::Test {
protected:
    template <class Response>
    Response ask(const ClientRequest& request) {
        return std::get<Response>(dispatch(request, context));
    }

    // The status once the installation has ended.
    ClientResponse install(const ClientRequest& request) {
        ask<response::InstallStarted>(request);
        ClientResponse status;
        EXPECT_TRUE(test::eventually([&] {
            status = dispatch(request::InstallStatus{}, context);
            const auto* progress = std::get_if<response::InstallProgress>(&status);
            return !progress || progress->error;
        }));
        return status;
    }

    response::InstallComplete run_wizard() {
        return std::get<response::InstallComplete>(
            install(request::InstallGameServerWizard{params}));
    }

    std::string wizard_error(const GameServerWizardParams& given) {
        const auto status = install(request::InstallGameServerWizard{given});
        return std::get<response::InstallProgress>(status).error.value();
    }

    const test::FakeSystemd systemd;
    const test::TempDir home;
    const test::ScopedEnvironment home_variable{"HOME", home.path()};
    const test::StaticServer server{{{"/game.zip", test::game_archive()}, {"/ip", "203.0.113.7"}}};
    const std::unique_ptr<Storage> storage = create_storage("sqlite://:memory:");
    const update::LiveSettings update_settings{UpdateSection{}};
    HandlerContext context{
        .storage = *storage,
        .config_path = home / "qv-alpha/qv.toml",
        .server_name = "Alpha CTF",
        .update_settings = update_settings,
        .environment = {systemd.unit_dir(), {{server.url("/game.zip"), 100}}, {server.url("/ip")}}};
    GameServerWizardParams params{.install_path = home / "game",
                                  .hostname = "Alpha",
                                  .public_ip = "",
                                  .port = test::BoundUdpPort().number,
                                  .rcon_password = "secret",
                                  .game_mode = "CTF",
                                  .max_clients = 16,
                                  .register_systemd = true};
};

TEST_F(Installation, the_wizard_installs_and_registers_a_server_on_a_free_port) {
    const test::BoundUdpPort taken;
    params.port = taken.number;
    const auto result = run_wizard();

    EXPECT_GT(result.port, taken.number);
    EXPECT_EQ(result.service_name, "urt@alpha.service");
    EXPECT_EQ(result.game_log, home / "game/q3ut4/games.log");
    EXPECT_THAT(systemd.take_sudo_commands(),
                ElementsAre("install -d -m 0755 UNITS/urt@alpha.service.d",
                            "tee UNITS/urt@alpha.service.d/override.conf",
                            "systemctl daemon-reload", "systemctl enable urt@alpha.service"));
    EXPECT_THAT(read_file(systemd.unit_dir() / "urt@alpha.service.d/override.conf"),
                HasSubstr(fmt::format("+set net_port {} +exec", *result.port)));

    // The detected address is not one of this host, so the server must not bind it.
    EXPECT_EQ(result.public_ip, "203.0.113.7");
    EXPECT_THAT(read_file(result.server_cfg_path.value()), HasSubstr("\n// set net_ip"));

    const auto defaults = ask<response::InstallDefaults>(request::SuggestInstallDefaults{});
    EXPECT_EQ(defaults.state.value().port, result.port);
    EXPECT_EQ(test::file_mode(home / "qv-alpha/state/urt-install.json"), 0600u);
}

TEST_F(Installation, the_game_binds_a_typed_address_only_if_it_is_local) {
    params.force_download = true;
    for (const auto& [typed, is_local] : {std::pair{"198.51.100.1", false}, {"127.0.0.5", true}}) {
        params.public_ip = typed;
        const auto result = run_wizard();
        EXPECT_EQ(result.public_ip, typed);
        EXPECT_EQ(record::to_value(result)["rcon_ip"], is_local ? typed : "127.0.0.1");
        EXPECT_THAT(read_file(result.server_cfg_path.value()),
                    HasSubstr(is_local ? "\nset net_ip" : "\n// set net_ip"));
    }
}

TEST_F(Installation, a_game_unpacked_by_hand_is_made_executable) {
    create_directory_tree(home / "game/q3ut4");
    replace_file(home / "game/Quake3-UrT-Ded.x86_64", "", 0640);
    run_wizard();
    EXPECT_EQ(test::file_mode(home / "game/Quake3-UrT-Ded.x86_64"), 0750u);
}

TEST_F(Installation, a_refusal_replaces_the_previous_success) {
    run_wizard();
    EXPECT_THAT(wizard_error(params), StartsWith("This client already has a configured game"));
    params.force_download = true;
    EXPECT_EQ(run_wizard().port, params.port);
}

TEST_F(Installation, the_wizard_uses_game_files_that_are_already_there) {
    create_directory_tree(home / "game/q3ut4");
    params.register_systemd = false;
    params.public_ip = "192.0.2.1";
    EXPECT_EQ(run_wizard().service_name, std::nullopt);
    EXPECT_THAT(server.requests(), IsEmpty());
    EXPECT_THAT(ask<response::Error>(request::GameServerService{}).message,
                StartsWith("This install is not managed by systemd."));
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());
}

TEST_F(Installation, hostile_slugs_and_paths_change_nothing) {
    for (const std::string& slug : {""s, ".."s, "a/../b"s, "a\nExecStart=+/bin/sh"s, "*"s, "-x"s}) {
        auto hostile = params;
        hostile.slug = slug;
        EXPECT_THAT(wizard_error(hostile), testing::ContainsRegex("^(Invalid slug|Slug cannot)"));
    }
    for (const std::string& name : {"a\nExecStartPre=+/bin/sh"s, "a b"s, "%h"s, "a\""s, "a\0b"s}) {
        auto hostile = params;
        hostile.install_path = home / name;
        EXPECT_THAT(wizard_error(hostile), StartsWith("Invalid "));
    }
    EXPECT_THAT(test::list_tree(home.path()), IsEmpty());
    EXPECT_THAT(systemd.take_sudo_commands(), IsEmpty());
}

TEST_F(Installation, the_wizard_refuses_the_directory_or_slug_of_another_instance) {
    create_directory_tree(systemd.unit_dir() / "urt@other.service.d");
    replace_file(systemd.unit_dir() / "urt@other.service.d/override.conf",
                 "WorkingDirectory=" + params.install_path);
    EXPECT_THAT(wizard_error(params), HasSubstr("used by managed instance 'urt@other.service'"));
    create_directory_tree(params.install_path);
    params.install_path += '/';
    EXPECT_THAT(wizard_error(params), HasSubstr("used by managed instance 'urt@other.service'"));
    params.slug = "other";
    params.install_path = home / "elsewhere";
    EXPECT_THAT(wizard_error(params), HasSubstr("already uses slug 'other'"));
}

TEST_F(Installation, a_tilde_in_the_directory_stands_for_the_home_directory) {
    params.install_path = "~/game";
    EXPECT_EQ(run_wizard().install_path, home / "game");
    const auto status = install(request::InstallGameServer{"~/files"});
    EXPECT_EQ(std::get<response::InstallComplete>(status).install_path, home / "files");
}

TEST_F(Installation, a_failed_registration_is_not_recorded_as_configured) {
    for (const std::string step : {"install -d", "tee", "systemctl daemon", "systemctl enable"}) {
        systemd.refuse(step);
        EXPECT_THAT(wizard_error(params), StartsWith("sudo " + step));
    }
    std::filesystem::remove(systemd.unit_dir() / "urt@.service");
    EXPECT_THAT(wizard_error(params), StartsWith("systemd scaffolding is missing on this host."));
    EXPECT_THAT(ask<response::Error>(request::GameServerService{}).message,
                StartsWith("No configured game server on this client"));
}

TEST_F(Installation, a_failed_repetition_leaves_the_installed_server_its_configuration) {
    const std::string config = *run_wizard().server_cfg_path;
    const std::string drop_in = systemd.unit_dir() / "urt@alpha.service.d/override.conf";
    const std::vector<std::string> installed = {read_file(config), read_file(drop_in)};

    params.force_download = true;
    params.rcon_password = "changed";
    params.port = test::BoundUdpPort().number;
    systemd.refuse("systemctl enable");
    EXPECT_THAT(wizard_error(params), StartsWith("sudo systemctl enable"));
    EXPECT_THAT(installed, ElementsAre(read_file(config), read_file(drop_in)));
}

TEST_F(Installation, a_running_server_keeps_its_process_and_the_port_that_it_holds_itself) {
    run_wizard();
    const test::BoundUdpPort held;
    systemd.set_main_pid("urt@alpha.service", getpid());
    systemd.take_sudo_commands();
    params.port = held.number;
    params.force_download = true;
    EXPECT_EQ(run_wizard().port, held.number);
    EXPECT_EQ(systemd.take_sudo_commands().back(), "systemctl enable urt@alpha.service");

    const auto drop_in = systemd.unit_dir() / "urt@alpha.service.d/override.conf";
    replace_file(drop_in, "User=another");
    params.register_systemd = false;
    run_wizard();
}

TEST_F(Installation, without_a_service_it_requires_that_the_earlier_one_never_runs_again) {
    run_wizard();
    ask<response::GameServerServiceStatus>(request::GameServerService{ServiceAction::Start});
    params.force_download = true;
    params.register_systemd = false;
    for (const ServiceAction action : {ServiceAction::Stop, ServiceAction::Disable}) {
        EXPECT_THAT(wizard_error(params),
                    StartsWith("urt@alpha.service is running or starts with the host."));
        ask<response::GameServerServiceStatus>(request::GameServerService{action});
    }
    run_wizard();
}

TEST_F(Installation, controls_the_registered_unit) {
    run_wizard();
    const auto status =
        ask<response::GameServerServiceStatus>(request::GameServerService{ServiceAction::Start});
    EXPECT_TRUE(status.active);
    EXPECT_TRUE(status.enabled);
    EXPECT_THAT(status.status_excerpt, testing::EndsWith("\nstatus line 20"));

    systemd.refuse("stop");
    EXPECT_EQ(ask<response::Error>(request::GameServerService{ServiceAction::Stop}).message,
              "systemctl stop failed: sudo systemctl stop urt@alpha.service failed: sudo: a "
              "password is required");
}

TEST_F(Installation, the_plain_install_unpacks_the_game_and_creates_its_log) {
    EXPECT_EQ(ask<response::InstallProgress>(request::InstallStatus{}).stage, "idle");
    const auto status = install(request::InstallGameServer{home / "game"});
    EXPECT_EQ(read_file(std::get<response::InstallComplete>(status).game_log.value()), "");

    const auto failed = install(request::InstallGameServer{home / "game/q3ut4/games.log/x"});
    EXPECT_THAT(std::get<response::InstallProgress>(failed),
                testing::FieldsAre("error", 5, testing::Optional(StartsWith("Failed to create "))));
}

TEST_F(Installation, runs_one_installation_at_a_time) {
    const auto release = std::make_shared<std::latch>(1);
    context.install_job.start("downloading", 5, [release](const std::stop_token&) {
        release->wait();
        return response::InstallComplete{};
    });
    EXPECT_THAT(dispatch(request::InstallGameServerWizard{params}, context).index(),
                ClientResponse(response::Error{}).index());
    release->count_down();
}

TEST_F(Installation, two_bots_that_install_at_the_same_time_get_different_ports) {
    HandlerContext other{.storage = *storage,
                         .config_path = home / "qv-beta/qv.toml",
                         .server_name = "Beta",
                         .update_settings = update_settings,
                         .environment = context.environment};
    auto others_params = params;
    others_params.install_path = home / "other";
    for (const std::string& directory : {params.install_path, others_params.install_path}) {
        create_directory_tree(directory + "/q3ut4");
        replace_file(directory + "/Quake3-UrT-Ded.x86_64", "");
    }
    dispatch(request::InstallGameServerWizard{others_params}, other);
    const auto port = run_wizard().port;
    ClientResponse status;
    EXPECT_TRUE(test::eventually([&] {
        status = dispatch(request::InstallStatus{}, other);
        return std::holds_alternative<response::InstallComplete>(status);
    }));
    EXPECT_NE(std::get<response::InstallComplete>(status).port, port);
}

TEST_F(Installation, can_be_repeated_after_no_thread_could_be_started) {
    {
        const test::NoNewThreads limit;
        ask<response::Error>(request::InstallGameServerWizard{params});
    }
    run_wizard();
}

TEST_F(Installation, suggests_defaults_and_probes_ports) {
    const auto defaults = ask<response::InstallDefaults>(request::SuggestInstallDefaults{});
    EXPECT_EQ(defaults.suggested_install_path, home / "urbanterror-alpha");
    EXPECT_TRUE(defaults.scaffolding_present);
    EXPECT_EQ(WizardContext::from_config("/srv/bot/qv.toml", "My Sérver #1!").slug, "my-s-rver-1");
    // As a hub names the game server of a bot that has none yet.
    host::write_install_state(home / "bot/state/urt-install.json", {.slug = "alpha-2"});
    EXPECT_EQ(WizardContext::from_config(home / "bot/qv.toml", "Alpha").slug, "alpha-2");

    const test::BoundUdpPort taken;
    const auto report =
        ask<response::PortReport>(request::DetectPorts{{taken.number, params.port}});
    EXPECT_THAT(report.results,
                ElementsAre(testing::FieldsAre(taken.number, false, true, false, HasSubstr("pid=")),
                            testing::FieldsAre(params.port, true, false, true, "available")));
}

}  // namespace
}  // namespace qv::sync
