#include <fcntl.h>
#include <gmock/gmock.h>

#include <future>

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

    void expect_refusal(const std::string& arguments, const std::string& message) const {
        const ProcessResult result = try_install(arguments);
        EXPECT_NE(result.status, 0) << arguments;
        EXPECT_THAT(result.errors, HasSubstr(message)) << arguments;
    }

    void expect_only_listed_commands() const;
    void expect_no_pager() const;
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

// sudo matches the arguments joined with blanks, so "--no-pager" can be hidden in the unit's name.
void HostScripts::expect_no_pager() const {
    shell(R"sh(
        printf '#!/bin/sh\ntouch /paged\n' | install /dev/stdin /usr/bin/less
        TERM=xterm runuser -u qv-hub -- env SHELL=/bin/sh script -qc \
            'sudo -n systemctl status "urt@a.service --no-pager" --lines=10' /dev/null)sh");
    EXPECT_FALSE(exists(file("/paged")));
    EXPECT_THAT(
        sudo_as("qv-hub", {"systemctl", "status", "urt@a.service", "--no-pager", "--lines=10"})
            .output,
        HasSubstr("Urban Terror server a"));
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

    const std::string log = "/tmp/qv-self-uninstall.log";
    shell("echo kept >/victim; runuser -u qv-hub -- ln -s /victim " + log);
    const std::string text = update::self_uninstall::shell_command(
        "http://127.0.0.1:1/uninstall-qv.sh", "quorvane-master -y", log);
    ASSERT_EQ(request("touch /owned; " + text).status, 0);
    EXPECT_TRUE(is_symlink(file(log)));
    // A link that appears before the unit starts. Root's own is followed whatever the value of
    // fs.protected_symlinks.
    shell("ln -sfT /victim " + log);
    await("the refusal to remove another user's service", [&] {
        return shell("cat /victim; journalctl -u 'qv-self-uninstall-*'")
                   .find("is not an installed Quorvane service") != std::string::npos;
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
    expect_no_pager();
    expect_only_known_drop_ins();
    expect_self_removal_to_run_no_foreign_code();

    // The user chooses the directory in a drop-in, so its removal must not have root's rights.
    shell("mkdir -p /srv/game/q3ut4; uninstall-qv.sh quorvane-hub -y --remove-gameserver");
    EXPECT_FALSE(exists(file(game_drop_in)));
    EXPECT_TRUE(exists(file("/srv/game/q3ut4")));
}

TEST_F(HostScripts, follow_no_link_in_the_directory_of_a_service_user) {
    install_master();
    install("hub " + pairing_options());
    const std::string victims = "find /victim -printf '%p %u %m %s %T@\\n' | sort";
    shell("mkdir -p /victim/a/q3ut4 /victim/.cache; echo kept >/victim/file");
    const std::string before = shell(victims);
    const auto plant = [&](const std::string& target, const std::string& names) {
        shell(
            fmt::format("cd /var/lib/quorvane/hub; for name in {}; do rm -rf $name; "
                        "runuser -u qv-hub -- ln -s {} $name; done",
                        names, target));
    };

    plant("/victim/file", "quorvane quorvane.staged{,.new} qv.toml.new certs/hub.key{,.new}");
    shell("rm /var/lib/quorvane/hub/qv.toml");
    install("hub " + pairing_options());

    plant("/victim", "certs clients urbanterror");
    shell("rm /var/lib/quorvane/hub/qv.toml");
    expect_refusal("hub " + pairing_options(), "Permission denied");

    shell(fmt::format("mkdir $(dirname {0}); echo User=qv-hub >{0}", bot_drop_in));
    shell("uninstall-qv.sh quorvane-hub -y --remove-gameserver");
    EXPECT_EQ(shell(victims), before);
}

TEST_F(HostScripts, report_failures_and_remove_only_what_they_installed) {
    shell("useradd --create-home urt; echo '[Unit]' >/etc/systemd/system/quorvane-backup.service");
    const std::string before = inventory();
    install("standalone");
    const std::string refusal = try_install("standalone --user urt").errors;
    const std::size_t command = refusal.find("sudo systemctl stop");
    ASSERT_NE(command, std::string::npos) << refusal;
    shell(refusal.substr(command, refusal.find('\'', command) - command));
    install("standalone --user urt");
    shell("sed -i 's/^port = 2727/port = 2728/' /var/lib/quorvane/standalone/qv.toml");
    install("standalone");
    install_master();

    const std::pair<std::string, std::string> failures[] = {
        {"hub --key x", "missing: The address of the master's web interface"},
        {fmt::format("hub --master {} --key x", master_url), "Quick-connect is not enabled"},
        {"client --master http://192.0.2.1 --key x", "private key will cross the network"},
        {"hub --executable /bin/false " + pairing_options(), "does not run on this host"},
        {"hub --update-url http://127.0.0.1:8000/bad " + pairing_options(), "does not match"},
    };
    successful(api.post("/pairing/disable"));
    shell("mkdir /srv/bad; cp -r /srv/beta /srv/bad; echo >>/srv/bad/beta/quorvane");
    for (const auto& [arguments, message] : failures) expect_refusal(arguments, message);

    EXPECT_NE(run({"uninstall-qv.sh", "--all"}).status, 0);  // not confirmed
    EXPECT_NE(run({"uninstall-qv.sh", "quorvane-backup", "-y"}).status, 0);
    EXPECT_TRUE(is_active("quorvane-standalone"));
    shell("uninstall-qv.sh --all -y");
    EXPECT_EQ(inventory(), before);
}

TEST_F(HostScripts, check_the_ports_before_installing_anything) {
    install("standalone");
    const std::string before = inventory();
    await("the web interface", [&] { return api.get("/version").status == 200; });
    expect_refusal("master --public-address 127.0.0.1", "TCP port 2727 is taken");
    shell("systemctl stop quorvane-standalone; busybox httpd -p 127.0.0.1:9443 -h /srv");
    expect_refusal("master --public-address 127.0.0.1", "TCP port 9443 is taken");

    // A reverse proxy may use the same port on another address.
    shell("busybox httpd -p 127.0.0.2:2727 -h /srv");
    expect_refusal("standalone", "TCP port 2727 is taken");
    shell("sed -i '/^.web/a bind_address = \"127.0.0.1\"' /var/lib/quorvane/standalone/qv.toml");
    install("standalone");
    EXPECT_EQ(inventory(), before);

    // The address of a VPN that starts after the bot.
    shell(R"sh(
        sed -i 's/^bind_address.*/bind_address = "192.0.2.1"/' /var/lib/quorvane/standalone/qv.toml
        systemctl restart quorvane-standalone
        timeout 60 sh -c "until journalctl | grep 'waiting for it'; do sleep 0.1; done"
        ip address add 192.0.2.1/32 dev lo)sh");
    const ApiClient vpn("http://192.0.2.1:2727/api/v1");
    await("the web interface", [&] { return vpn.get("/version").status == 200; });
}

TEST_F(HostScripts, refuse_options_that_would_be_ignored) {
    install_master();
    install("hub --name one " + pairing_options());
    install("client " + pairing_options());

    const std::pair<std::string, std::string> refusals[] = {
        {"hub --channel production", "channel is set on the master"},
        {"client --name new --channel beta " + pairing_options(), "channel is set on the master"},
        {"hub " + pairing_options(), "mv -T --backup=t /var/lib/quorvane/hub/qv.toml"},
        {"client --key x", "Another bot needs a --name"},
        {"hub --name two", "change hub_name in [hub]"},
        {"master --public-address 127.0.0.2", "mv -T --backup=t /var/lib/quorvane/master/qv.toml"},
        {"master --channel dev", "change channel in [update]"},
        {"master --update-url http://127.0.0.1:1", "change url in [update]"},
        {"master --key x", "--key is not for a master"},
        {"standalone --name x", "--name is not for a standalone bot"},
        {"hub --public-address 127.0.0.1", "--public-address is not for a hub"},
        {"--add-urt --name x", "--name needs a role"},
        {"hub client", "name one role"},
    };
    const std::string before = inventory();
    for (const auto& [arguments, message] : refusals) expect_refusal(arguments, message);
    EXPECT_EQ(inventory(), before);

    // Unchanged values are accepted, and the download comes from the configured channel.
    install("hub --name one");
    shell("mv /srv/beta /srv/dev; sed -i '/^channel/s/beta/dev/' /var/lib/quorvane/master/qv.toml");
    install(fmt::format("master --public-address 127.0.0.1 --update-url {}", update_url));
}

TEST_F(HostScripts, wait_for_each_lock_of_apt) {
    shell(R"sh(
        dpkg --remove ca-certificates
        mkdir -p /srv/apt /tmp/package/DEBIAN; cd /srv/apt
        printf '%s\n' 'Package: ca-certificates' 'Version: 1' 'Architecture: all' 'Maintainer: -' \
            'Description: -' | tee Packages >/tmp/package/DEBIAN/control
        dpkg-deb --build /tmp/package a.deb
        printf '%s\n' 'Filename: a.deb' "Size: $(stat -c %s a.deb)" \
            "SHA256: $(sha256sum a.deb | head -c 64)" >>Packages
        echo 'deb [trusted=yes] http://127.0.0.1:8000/apt ./' >/etc/apt/sources.list)sh");

    std::future<ProcessResult> installer;  // outlives the locks that it waits for
    std::vector<std::pair<std::string, Descriptor>> locks;
    for (const std::string path : {"/var/lib/apt/lists/lock", "/var/lib/dpkg/lock-frontend",
                                   "/var/cache/apt/archives/lock"}) {
        locks.emplace_back(path, ::open(file(path).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0640));
        ASSERT_EQ(::lockf(locks.back().second.get(), F_TLOCK, 0), 0);
    }
    installer = std::async(std::launch::async, [&] { return try_install("standalone >/output"); });
    for (auto& [path, lock] : locks) {
        await("the wait for " + path, [&] {
            return installer.wait_for(std::chrono::seconds(0)) == std::future_status::ready ||
                   try_read_file(file("/output")).value_or("").find(path) != std::string::npos;
        });
        lock = Descriptor();
    }
    const ProcessResult result = installer.get();
    EXPECT_EQ(result.status, 0) << result.errors;
    EXPECT_EQ(shell("dpkg-query -W ca-certificates"), "ca-certificates\t1");

    shell("dpkg --unpack /srv/apt/a.deb");  // as after an interrupted installation
    shell("apt-mark auto libmariadb3");     // as where the bot was built
    install("standalone");
    EXPECT_EQ(shell("dpkg-query -Wf '${db:Status-Status}' ca-certificates"), "installed");
    EXPECT_EQ(shell("apt-mark showmanual libmariadb3"), "libmariadb3");

    // To repair the owner's package, apt would remove it.
    shell(R"sh(
        dpkg --remove ca-certificates; cd /tmp/package
        sed -i 's/^Package:.*/Package: tool\nDepends: absent/' DEBIAN/control
        dpkg-deb --build . ../tool.deb; dpkg --install ../tool.deb || true)sh");
    expect_refusal("standalone", "need to be removed");
    shell("dpkg --remove tool");

    shell(": >/etc/apt/sources.list");
    EXPECT_THAT(try_install("standalone").output,  // other errors are not retried
                HasSubstr("ca-certificates but it is not installable"));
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
    // A failed attempt must leave no unit that the next one takes for the operator's.
    shell(R"(cd /etc/systemd; cp -a system /tmp; mount -t tmpfs -o size=64k tmpfs system
             cp -a /tmp/system .; head -c 64k /dev/zero >system/fill || true)");
    expect_refusal("standalone", "No space left on device");
    shell("rm /etc/systemd/system/fill");
    install("standalone");
    shell("uninstall-qv.sh --all -y");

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

    // Another bot, such as the same one paired again under a new name, uses the game.
    shell(fmt::format(R"(mkdir $(dirname {0}); echo User=qv-hub >{0}
                         cd /var/lib/quorvane/hub; runuser -u qv-hub -- mkdir -p clients/b
                         echo 'game_log = "{1}/q3ut4/games.log"' >clients/b/qv.toml
                         uninstall-qv.sh qv-client@a -y --remove-gameserver)",
                      bot_drop_in, game));
    EXPECT_TRUE(exists(file(game_drop_in)));
    EXPECT_TRUE(exists(file(game + "/q3ut4")));

    // A bot without an install-state file.
    shell(R"(cd /etc/systemd/system
             mkdir {qv-client,urt}@b.service.d
             echo User=qv-hub | tee qv-client@b.service.d/install.conf >urt@b.service.d/override.conf
             runuser -u qv-hub -- mkdir -p /var/lib/quorvane/hub/urbanterror/b/q3ut4
             uninstall-qv.sh qv-client@b -y --remove-gameserver)");
    EXPECT_EQ(shell("find /etc/systemd /var/lib/quorvane -name '*@b.*' -o -name b"), "");

    shell("uninstall-qv.sh --all -y");
    EXPECT_EQ(shell("id -un qv-hub; ls /var/lib/quorvane/hub"), "qv-hub\nurbanterror");
    EXPECT_EQ(shell("systemctl show --value -p LoadState urt@a"), "loaded");

    shell("uninstall-qv.sh --all -y --remove-gameserver");
    EXPECT_EQ(inventory(), before);
}

}  // namespace
}  // namespace qv::test
