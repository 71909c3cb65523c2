#include "host/systemd.h"

#include <gmock/gmock.h>

#include "base/directory.h"
#include "base/error.h"
#include "base/file.h"
#include "base/process.h"
#include "host/drop_in_text.h"
#include "host/game_config.h"
#include "host/game_units.h"
#include "host/install_layout.h"
#include "host/install_or_restore.h"
#include "support/fake_systemd.h"
#include "support/file_size_limit.h"
#include "support/game_host.h"

namespace qv::host {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::StrEq;
using testing::ThrowsMessage;

TEST(Systemd, reports_why_sudo_failed) {
    const test::FakeSystemd systemd;
    EXPECT_THAT([] { systemctl("stop", "urt@a.service"); },
                ThrowsMessage<Error>(StrEq("sudo systemctl stop urt@a.service failed: Failed to "
                                           "stop urt@a.service: Unit urt@a.service not loaded.")));
    systemd.refuse("tee");
    EXPECT_THAT([&] { game_drop_in(systemd.unit_dir(), "a").write("text"); },
                ThrowsMessage<Error>(EndsWith("override.conf failed: sudo: a password is required. "
                                              "Is the QV sudoers drop-in installed?")));
}

TEST(Systemd, copes_with_a_host_without_its_programs) {
    const test::ScopedEnvironment path("PATH", "/nonexistent");
    EXPECT_THAT(daemon_reload, ThrowsMessage<Error>(StartsWith("Failed to spawn sudo: ")));
    EXPECT_EQ(active_state("urt@a.service"), "unknown");
    EXPECT_EQ(main_pid("urt@a.service"), std::nullopt);
    EXPECT_THAT(unit_status("urt@a.service").excerpt, StartsWith("(status unavailable: "));
}

TEST(Systemd, passes_no_unsafe_unit_name_to_sudo) {
    const test::FakeSystemd systemd;
    for (const char* unit : {"", "--force.service", "urt@.service", "urt@*.service",
                             "/tmp/a.service", "a b.service", "poweroff.target"}) {
        EXPECT_THROW(systemctl("start", unit), Error) << unit;
        EXPECT_THROW(unit_status(unit), Error) << unit;
        EXPECT_THROW(DropIn(systemd.unit_dir(), unit, "a.conf"), Error) << unit;
    }
    EXPECT_THAT(systemd.take_sudo_commands(), testing::IsEmpty());
}

class FailedInstallation : public testing::Test {
protected:
    // The sudo commands that follow the failure.
    std::vector<std::string> undo(const std::function<void()>& prepare,
                                  const std::function<void()>& install) const {
        EXPECT_THAT(([&] {
                        install_or_restore(unit, drop_in, {file}, prepare, [&] {
                            install();
                            systemd.take_sudo_commands();
                            throw Error("no space");
                        });
                    }),
                    ThrowsMessage<Error>(StrEq("no space")));
        return systemd.take_sudo_commands();
    }

    const test::FakeSystemd systemd;
    const test::TempDir directory;
    const std::filesystem::path file = directory / "game";
    const std::string unit = game_unit("a");
    const DropIn drop_in = game_drop_in(systemd.unit_dir(), "a");
};

TEST_F(FailedInstallation, leaves_the_unit_as_it_was) {
    const auto nothing = [] {};
    const auto start = [&] { systemctl("start", unit); };
    const auto restart = [&] { systemctl("restart", unit); };
    const auto enable = [&] { systemctl("enable", unit); };
    const auto exit = [&] { systemd.set_main_pid(unit, 0); };
    drop_in.create_directory();
    drop_in.write("");
    EXPECT_THAT(undo(nothing, enable), ElementsAre("systemctl disable " + unit));
    EXPECT_THAT(undo(nothing, start), ElementsAre("systemctl stop " + unit));
    EXPECT_THAT(undo(nothing, exit), ElementsAre("systemctl stop " + unit));
    EXPECT_THAT(undo(start, nothing), IsEmpty());
    EXPECT_THAT(undo(restart, nothing), IsEmpty());
    EXPECT_THAT(undo(nothing, restart), ElementsAre("systemctl restart " + unit));
    EXPECT_THAT(undo(nothing, exit), ElementsAre("systemctl restart " + unit));
}

TEST_F(FailedInstallation, leaves_an_executable_executable) {
    for (const char* text : {"old", "new"}) {
        replace_file(file, "old");
        std::filesystem::permissions(file, std::filesystem::perms(0750));
        undo(
            [&] {
                std::filesystem::remove(file);
                replace_file(file, text, 0644);
            },
            [] {});
        EXPECT_EQ(read_file(file), "old");
        EXPECT_EQ(test::file_mode(file), 0750u);
    }
}

TEST(FailedGameInstallation, leaves_server_cfg_and_the_owners_copy) {
    const test::FakeSystemd systemd;
    const test::TempDir directory;
    const auto cfg = server_cfg_path(directory.path());
    const auto copy = directory / "q3ut4/server.cfg.old";
    const std::string text(5000, '/');
    create_directory_tree(cfg.parent_path());
    replace_file(cfg, text);

    const auto nothing = [] {};
    const auto fail = [] { throw Error("no space"); };
    const auto configure = [&] {
        write_game_config(directory.path(), "new");
        fail();
    };
    const auto attempt = [&](const std::function<void()>& prepare,
                             const std::function<void()>& install) {
        EXPECT_THROW(
            install_game_or_restore(systemd.unit_dir(), "a", directory.path(), prepare, install),
            Error);
        EXPECT_EQ(try_read_file(cfg), text);
    };
    {
        const test::FileSizeLimit disk_is_full(4000);
        attempt(nothing, configure);
    }
    EXPECT_FALSE(path_exists(copy));

    replace_file(copy, text);
    attempt(fail, nothing);
    EXPECT_EQ(try_read_file(copy), text);
    attempt(nothing, configure);
    EXPECT_EQ(try_read_file(copy), text);
}

TEST(DropInText, describes_a_game_server) {
    const test::ScopedEnvironment user("USER", "");
    EXPECT_EQ(render_game_drop_in(DropInAuthor::Hub, "alpha", "/srv/alpha", "/srv/alpha/ded",
                                  {27961, " 10.0.0.5 ", {"+set", "motd", "100%h"}}),
              "# Generated by QV hub for instance alpha.\n"
              "[Service]\n"
              "User=nobody\n"
              "WorkingDirectory=/srv/alpha\n"
              "ReadWritePaths=/srv/alpha\n"
              "Environment=HOME=/srv/alpha\n"
              "Environment=URT_PORT=27961\n"
              "ExecStart=/srv/alpha/ded +set fs_homepath /srv/alpha +set fs_basepath /srv/alpha "
              "+set dedicated 2 +set net_port 27961 +set net_ip 10.0.0.5 +exec server.cfg "
              "+set motd 100%%h\n");
    EXPECT_THAT(render_game_drop_in(DropInAuthor::Wizard, "a", "/a", "/a/ded", {1, " 0.0.0.0"}),
                EndsWith("net_port 1 +exec server.cfg\n"));
}

TEST(DropInText, describes_a_bot) {
    const test::ScopedEnvironment user("USER", "");
    const test::ScopedEnvironment home("HOME", "/home/qv");
    EXPECT_EQ(render_client_drop_in("/srv/alpha"),
              "[Service]\nUser=" + run_process({"id", "-un"}).output +
                  "WorkingDirectory=/srv/alpha\n"
                  "ReadWritePaths=/srv/alpha /home/qv\n"
                  "Environment=QV_CONF=/srv/alpha/qv.toml\n"
                  "NoNewPrivileges=no\n");
    for (const char* unusable : {"", "/", "/srv/alpha", "/a\nUser=root"}) {
        const test::ScopedEnvironment other_home("HOME", unusable);
        EXPECT_THAT(render_client_drop_in("/srv/alpha"), HasSubstr("Paths=/srv/alpha\nEnv"));
    }
    const test::ScopedEnvironment hostile("USER", "qv\nUser=root");
    EXPECT_THROW(render_client_drop_in("/srv/alpha"), Error);
}

TEST(GameUnits, reads_the_instances_from_their_drop_ins) {
    const test::TempDir units;
    const std::pair<const char*, const char*> files[] = {
        {"urt@a.service.d/override.conf", " WorkingDirectory=/srv/a\r\nEnvironment=URT_PORT=1\n"},
        {"urt@b.service.d/override.conf", "ExecStart=/b +set net_port 2 +exec server.cfg"},
        {"urt@c.service.d/other.conf", "Environment=URT_PORT=3\n"},
        {"urt@.service.d/override.conf", "Environment=URT_PORT=4\n"},
    };
    for (const auto& [name, text] : files) {
        create_directory_tree((units / name).parent_path());
        replace_file(units / name, text);
    }
    EXPECT_THAT(scan_sibling_urt_instances(units.path()),
                testing::ElementsAre(testing::FieldsAre("a", "/srv/a", 1),
                                     testing::FieldsAre("b", std::nullopt, 2)));
}

}  // namespace
}  // namespace qv::host
