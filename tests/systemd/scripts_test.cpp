#include <gmock/gmock.h>

#include "base/file.h"
#include "base/text.h"
#include "host/drop_in_text.h"
#include "support/environment.h"
#include "test_host.h"
#include "update/self_uninstall.h"

namespace qv::test {
namespace {

using testing::HasSubstr;
using Command = std::vector<std::string>;

class HostScripts : public TestHost {
protected:
    static inline const std::string game_drop_in =
        "/etc/systemd/system/urt@a.service.d/override.conf";
    static inline const std::string bot_drop_in =
        "/etc/systemd/system/qv-client@a.service.d/install.conf";

    // The text that the program writes when it runs as that user.
    static std::string game_text(const std::string& user, const std::string& directory) {
        const ScopedEnvironment variable("USER", user);
        return host::render_game_drop_in(host::DropInAuthor::Hub, "a", directory,
                                         directory + "/game", {27960, "::1", {"+set", "x", "5%"}});
    }

    ProcessResult sudo_as(const std::string& user, Command command, std::string input = {}) const {
        command.insert(command.begin(), {"runuser", "-u", user, "--", "sudo", "-n"});
        return run(command, std::move(input));
    }

    void expect_only_listed_commands() const;
    void expect_only_known_drop_ins() const;
    void expect_self_removal_to_run_no_foreign_code() const;
};

void HostScripts::expect_only_listed_commands() const {
    const std::pair<std::string, std::string> refused[] = {
        {"qv-hub", "systemctl stop quorvane-master.service"},
        {"qv-hub", "systemctl stop urt@a.service quorvane-master.service"},
        {"qv-hub", "systemctl stop urt@*.service"},
        {"qv-hub", "systemctl edit urt@a.service"},
        {"qv-hub", "systemctl status urt@a.service"},  // its pager can start a shell
        {"qv-hub", "systemctl enable /tmp/urt@a.service"},
        {"qv-hub", "systemctl link /tmp/urt@a.service"},
        {"qv-hub", "install -d -m 0777 /etc/systemd/system/urt@a.service.d"},
        {"qv-hub", "install -d -m 0755 -o qv-hub /etc/systemd/system/urt@a.service.d"},
        {"qv-hub", "rm -rf /etc/systemd/system/urt@a.service.d /srv"},
        {"qv-hub", "rm -rf /etc/systemd/system/urt@a/../dbus.service.d"},
        {"qv-hub", "tee /etc/sudoers.d/a"},
        {"qv-hub", "tee /etc/systemd/system/urt@.service.d/override.conf"},
        {"qv-hub", "tee -a " + game_drop_in},
        {"qv-hub", "/usr/bin/tee " + game_drop_in},
        {"qv-hub", "/usr/bin/systemd-run /bin/true"},
        {"qv-hub", "uninstall-qv.sh --all -y"},
        {"qv-hub", "-u qv-master systemctl daemon-reload"},
        {"qv-client", "systemctl stop qv-client@a.service"},
        {"qv-client", "rm -rf /etc/systemd/system/urt@a.service.d"},
        {"qv-master", "systemctl daemon-reload"},
    };
    for (const auto& [user, line] : refused) {
        const auto command = qv::words(line);
        EXPECT_THAT(sudo_as(user, {command.begin(), command.end()}).errors,
                    HasSubstr("a password is required"))
            << user << ": " << line;
    }
}

void HostScripts::expect_only_known_drop_ins() const {
    const std::string good = game_text("qv-hub", "/srv/game");
    const std::string bot =
        "[Service]\nUser=qv-hub\nWorkingDirectory=/a\nReadWritePaths=/a /b\n"
        "Environment=QV_CONF=/a/qv.toml\nNoNewPrivileges=no\n";
    shell(fmt::format("mkdir $(dirname {} {})", game_drop_in, bot_drop_in));
    ASSERT_EQ(sudo_as("qv-hub", {"tee", game_drop_in}, good).errors, "");
    ASSERT_EQ(sudo_as("qv-hub", {"tee", bot_drop_in}, bot).errors, "");

    const std::pair<std::string, std::string> changes[] = {
        {"User=qv-hub", "User=root"},
        {"User=qv-hub", "User="},
        {"User=qv-hub\n", ""},
        {"User=qv-hub", "User=qv-hub\nGroup=root"},
        {"User=qv-hub", "User=qv-hub\nExecStartPre=+/bin/sh"},
        {"[Service]", "[Unit]"},
        {"[Service]", "[Service]\\"},
        {"ExecStart=/", "ExecStart=+/"},
        {"ExecStart=/", "ExecStart=!/"},
        {"+exec", "; +/bin/sh"},
        {"+exec", "\rUser=root\r"},
        {"+exec", "%h"},
        {"5%%\n", "5%%\nUser=root\n"},
        {"Environment=HOME", "EnvironmentFile"},
        {"instance a.", "instance a.\rExecStartPre=+/bin/sh\r#."},
    };
    for (const auto& [from, to] : changes) {
        EXPECT_THAT(sudo_as("qv-hub", {"tee", game_drop_in}, replace_all(good, from, to)).errors,
                    HasSubstr("unexpected content"))
            << to;
    }
    EXPECT_NE(sudo_as("qv-hub", {"tee", bot_drop_in}, bot + "ExecStartPre=+/bin/sh\n").status, 0);
    EXPECT_THAT(sudo_as("qv-client", {"tee", game_drop_in}, game_text("qv-client", "/a")).errors,
                HasSubstr("belongs to another user"));
    EXPECT_EQ(read_file(file(game_drop_in)), good);
    EXPECT_EQ(read_file(file(bot_drop_in)), bot);
}

void HostScripts::expect_self_removal_to_run_no_foreign_code() const {
    const auto request = [&](const std::string& text) {
        return sudo_as("qv-hub", {"systemd-run", "--no-block", "--collect", "--unit",
                                  "qv-self-uninstall-1.service", "/bin/bash", "-c", text});
    };
    EXPECT_NE(request("touch /owned").status, 0);
    EXPECT_NE(request("bash uninstall-qv.sh --all -y --only-user qv-master").status, 0);

    shell("echo kept >/victim; runuser -u nobody -- ln -s /victim /tmp/qv-self-uninstall.log");
    const std::string text = update::self_uninstall::shell_command(
        "http://127.0.0.1:1/uninstall-qv.sh", "quorvane-master -y", "/tmp/log");
    ASSERT_EQ(request("touch /owned; " + text).status, 0);
    await("the refusal to remove another user's service", [&] {
        return read_file(file("/tmp/qv-self-uninstall.log")).ends_with("Quorvane service\n");
    });
    EXPECT_TRUE(is_active("quorvane-master"));
    EXPECT_FALSE(exists(file("/owned")));
    EXPECT_EQ(read_file(file("/victim")), "kept\n");
}

TEST_F(HostScripts, give_the_service_users_no_way_to_root) {
    install_master();
    install("hub " + pairing_options());
    install("client --add-urt " + pairing_options());

    expect_only_listed_commands();
    expect_only_known_drop_ins();
    expect_self_removal_to_run_no_foreign_code();

    // The user chooses the directory in a drop-in, so its removal must not have root's rights.
    shell("mkdir -p /srv/game/q3ut4; uninstall-qv.sh quorvane-hub -y --remove-gameserver");
    EXPECT_FALSE(exists(file(game_drop_in)));
    EXPECT_TRUE(exists(file("/srv/game/q3ut4")));
}

TEST_F(HostScripts, report_failures_and_remove_only_what_they_installed) {
    shell("useradd --create-home urt; echo '[Unit]' >/etc/systemd/system/quorvane-backup.service");
    const std::string before = inventory();
    install_master();
    install("standalone --user urt");

    const std::pair<std::string, std::string> failures[] = {
        {"hub --key x", "missing: The address of the master's web interface"},
        {fmt::format("hub --master {} --key x", master_url), "Quick-connect is not enabled"},
        {"client --master http://192.0.2.1 --key x", "private key will cross the network"},
        {"hub --executable /bin/false " + pairing_options(), "does not run on this host"},
        {"hub --channel dev " + pairing_options(), "does not match"},
    };
    successful(api.post("/pairing/disable"));
    shell("cp -r /srv/beta /srv/dev; echo >>/srv/dev/quorvane");
    for (const auto& [arguments, message] : failures) {
        const ProcessResult result = try_install(arguments);
        EXPECT_NE(result.status, 0) << arguments;
        EXPECT_THAT(result.errors, HasSubstr(message));
    }

    EXPECT_NE(run({"uninstall-qv.sh", "--all"}).status, 0);  // not confirmed
    EXPECT_NE(run({"uninstall-qv.sh", "quorvane-backup", "-y"}).status, 0);
    EXPECT_TRUE(is_active("quorvane-standalone"));
    shell("uninstall-qv.sh --all -y");
    EXPECT_EQ(inventory(), before);
}

TEST_F(HostScripts, keep_the_terminal_from_commands_of_a_service_user) {
    replace_file(file("/srv/probe"), R"(#!/bin/bash
if [ -t 1 ] || [ -t 2 ] || : </dev/tty; then touch /tmp/terminal; else touch /tmp/none; fi
exit 1
)");
    run({"script", "-qec",
         fmt::format("curl -fsS {}/install-qv.sh | bash -s -- standalone --executable /srv/probe",
                     update_url),
         "/dev/null"});
    EXPECT_EQ(shell("ls /tmp/terminal /tmp/none 2>/dev/null || true"), "/tmp/none");
}

TEST_F(HostScripts, do_not_replace_a_unit_of_the_operator) {
    const std::string unit = "/etc/systemd/system/urt@.service";
    replace_file(file(unit), "[Unit]\n");
    install_master();
    EXPECT_THAT(try_install("hub " + pairing_options()).errors,
                HasSubstr(unit + " was not installed by this script"));
    shell("uninstall-qv.sh --all -y");
    EXPECT_EQ(read_file(file(unit)), "[Unit]\n");
}

TEST_F(HostScripts, keep_game_servers_unless_their_removal_is_requested) {
    const std::string before = inventory();
    install_master();
    install("hub " + pairing_options());
    const std::string game = "/var/lib/quorvane/hub/urbanterror/a";
    shell(fmt::format("runuser -u qv-hub -- mkdir -p {}/q3ut4; mkdir $(dirname {})", game,
                      game_drop_in));
    replace_file(file(game_drop_in), game_text("qv-hub", game));

    shell(fmt::format("mkdir $(dirname {0}); echo User=qv-hub >{0}", bot_drop_in));
    shell("uninstall-qv.sh qv-client@a -y");
    EXPECT_FALSE(exists(file(bot_drop_in)));
    EXPECT_TRUE(is_active("quorvane-hub"));

    shell("uninstall-qv.sh --all -y");
    EXPECT_EQ(shell("id -un qv-hub; ls /var/lib/quorvane/hub"), "qv-hub\nurbanterror");
    EXPECT_EQ(shell("systemctl show --value -p LoadState urt@a"), "loaded");

    shell("uninstall-qv.sh --all -y --remove-gameserver");
    EXPECT_EQ(inventory(), before);
}

}  // namespace
}  // namespace qv::test
