#include "update/self_uninstall.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "base/file.h"
#include "base/process.h"
#include "net/sha256.h"
#include "support/fake_systemd.h"
#include "support/update_server.h"

namespace qv::update::self_uninstall {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(SelfUninstall, finds_the_innermost_service_unit) {
    EXPECT_EQ(detect_unit_name("0::/system.slice/x.slice/qv-client@a.service/sub\n"),
              "qv-client@a.service");
    EXPECT_EQ(detect_unit_name("1:cpu:/\n0::/user.slice/session-1.scope\n"), std::nullopt);
}

TEST(SelfUninstall, refuses_an_unencrypted_remote_server) {
    const test::FakeSystemd systemd;
    for (const char* url : {"http://updates.invalid", "file:///tmp"}) {
        EXPECT_THAT([&] { trigger(url, true, false); },
                    testing::ThrowsMessage<Error>(HasSubstr("only from an https or loopback")));
    }
}

class UninstallCommand : public testing::Test {
protected:
    UninstallCommand() { replace_file(server_.directory() / name_, script_); }

    // Returns the log.
    std::string run() const {
        const std::string command = shell_command(server_.url() + "/" + name_, "--all -y", log_);
        run_process({"bash", "-c", "sleep() { :; }; " + command},
                    {.environment = {"LC_ALL=C", "no_proxy=*"}});
        return read_file(log_);
    }

    const std::string name_ = "it's$(id).sh";
    const std::string script_ = "echo \"ran $* in $(stat -c %a .)\"\n";
    test::UpdateServer server_;
    const std::string log_ = server_.directory() / "log";
};

TEST_F(UninstallCommand, runs_the_script_in_a_private_directory) {
    EXPECT_THAT(run(), HasSubstr("ran --all -y in 700"));
}

TEST_F(UninstallCommand, checks_the_digest_when_the_server_has_one) {
    const auto checksum = server_.directory() / (name_ + ".sha256");
    replace_file(checksum, std::string(64, '0') + "  uninstall-qv.sh\n");
    EXPECT_THAT(run(), testing::AllOf(HasSubstr("FAILED"), Not(HasSubstr("ran"))));
    replace_file(checksum,
                 net::sha256_hex_of_file(server_.directory() / name_) + "  uninstall-qv.sh\n");
    EXPECT_THAT(run(), HasSubstr("ran"));
}

TEST_F(UninstallCommand, does_not_write_through_a_link_at_the_log_path) {
    const auto victim = server_.directory() / "victim";
    replace_file(victim, "unchanged");
    std::filesystem::create_symlink(victim, log_);
    EXPECT_THAT(run(), HasSubstr("ran"));
    EXPECT_EQ(read_file(victim), "unchanged");
}

}  // namespace
}  // namespace qv::update::self_uninstall
