#include "test_host.h"

#include <fcntl.h>
#include <sched.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iostream>

#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "base/thread.h"
#include "support/eventually.h"
#include "support/game_host.h"
#include "support/paths.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;

constexpr int cannot_boot_status = 77;

std::string output_of(const ProcessResult& result, std::string_view what) {
    if (result.status != 0) throw Error("{} failed:\n{}{}", what, result.output, result.errors);
    return std::string(trim(result.output));
}

Descriptor network_of(const std::string& process) {
    return Descriptor(::open((process + "/ns/net").c_str(), O_RDONLY | O_CLOEXEC));
}

}  // namespace

void TestHost::SetUp() {
    const ProcessResult booted = testhost("up");
    if (booted.status == cannot_boot_status) {
        const char* ci = std::getenv("CI");
        if (ci && std::string_view(ci) == "true") FAIL() << booted.errors;
        GTEST_SKIP() << booted.errors;
    }
    systemd_process_ = "/proc/" + output_of(booted, "booting the test host");
    own_network_ = network_of("/proc/thread-self");
    ASSERT_EQ(::setns(network_of(systemd_process_).get(), CLONE_NEWNET), 0);
    start_update_server();
}

void TestHost::TearDown() {
    if (systemd_process_.empty()) return;
    const std::string journal = run({"journalctl", "--no-pager", "--output=short"}).output;
    for (const std::string_view report : {"Sanitizer", "runtime error:", "code=dumped"}) {
        EXPECT_EQ(journal.find(report), std::string::npos) << report;
    }
    if (HasFailure()) std::cout << journal;
    EXPECT_EQ(::setns(own_network_.get(), CLONE_NEWNET), 0);
    EXPECT_EQ(testhost("down").status, 0);
}

ProcessResult TestHost::testhost(const std::string& verb, const std::vector<std::string>& arguments,
                                 std::string input) const {
    std::vector<std::string> command = {source_dir() + "/tools/testhost.sh", verb, state_.path()};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return run_process(command,
                       {.input = std::move(input), .timeout = verb == "up" ? 20min : 3min});
}

void TestHost::start_update_server() const {
    output_of(run_process({source_dir() + "/packaging/publish.sh", "--base-url", update_url,
                           "--executable", quorvane_executable(), "beta", file("/srv")}),
              "publish.sh");
    shell("systemd-run --unit updates busybox httpd -f -p 127.0.0.1:8000 -h /srv");
    await("the update server",
          [] { return ApiClient(update_url).get("/beta/latest.json").status == 200; });
}

ProcessResult TestHost::run(std::vector<std::string> command, std::string input) const {
    // Without a session of its own, a script could ask questions on the developer's terminal.
    command.insert(command.begin(), {"setsid", "--wait"});
    return testhost("run", command, std::move(input));
}

std::string TestHost::shell(const std::string& command) const {
    return output_of(run({"bash", "-ec", command}), command);
}

std::filesystem::path TestHost::file(const std::string& absolute_path) const {
    return systemd_process_ + "/root" + absolute_path;
}

bool TestHost::is_active(const std::string& unit) const {
    return run({"systemctl", "is-active", unit}).status == 0;
}

std::string TestHost::inventory() const {
    // A file may vanish while find runs.
    return run({"bash", "-c",
                "cut -d: -f1 /etc/passwd /etc/group; "
                "systemctl list-units --all --plain --no-legend 'q[uv]*' 'urt@*' | cut -d' ' -f1; "
                "find /etc/systemd/system /etc/sudoers.d /usr/local | sort; "
                "find /var/lib/quorvane -maxdepth 1 | sort"})
        .output;
}

ProcessResult TestHost::try_install(const std::string& arguments) const {
    return run({"bash", "-c",
                fmt::format("curl -fsS {}/install-qv.sh | http_proxy=127.0.0.1:1 bash -s -- {}",
                            update_url, arguments)});
}

void TestHost::install(const std::string& arguments) const {
    const ProcessResult result = try_install(arguments);
    output_of(result, "install-qv.sh " + arguments);
    EXPECT_EQ(result.errors, "");
}

void TestHost::install_master() {
    install("master --public-address 127.0.0.1");
    const auto password_file = file("/var/lib/quorvane/master/initial-admin-password");
    await("the web interface", [&] { return api.get("/version").status == 200; });
    api.sign_in("admin", std::string(trim(read_file(password_file))));
}

std::string TestHost::pairing_options() const {
    const std::string key = successful(api.post("/pairing/enable")).at("token");
    return fmt::format("--master {} --key {}", master_url, key);
}

// The game's layout. A sparse gap before the central directory gives it the 500 MiB below which a
// download is refused.
void TestHost::write_game_archive(const std::string& executable) const {
    const std::string server = executable.empty()
                                   ? read_file(build_dir() + "/tests/systemd/simulated_server")
                                   : executable;
    const std::string zip =
        zip_archive({{.name = "UrbanTerror43/Quake3-UrT-Ded.x86_64", .content = server},
                     {.name = "UrbanTerror43/q3ut4/zUrT43_001.pk3", .content = "maps"}});
    const std::size_t offset_field = zip.rfind("PK\5\6") + 16;
    std::uint32_t old_offset = 0;
    std::memcpy(&old_offset, &zip[offset_field], sizeof old_offset);
    const std::uint32_t new_offset = 500 << 20;
    std::string directory = zip.substr(old_offset);
    std::memcpy(&directory[offset_field - old_offset], &new_offset, sizeof new_offset);

    const std::filesystem::path path = file(game_archive_path);
    std::filesystem::create_directories(path.parent_path());
    std::ofstream archive(path, std::ios::binary);
    archive.write(zip.data(), old_offset).seekp(new_offset) << directory;
}

Json TestHost::game_settings(const std::string& install_path) {
    return {{"install_path", install_path},
            {"hostname", "Night shift"},
            {"public_ip", "127.0.0.1"},
            {"port", 27960},
            {"rcon_password", "secret"},
            {"game_mode", "CTF"},
            {"max_clients", 16},
            {"register_systemd", true}};
}

void TestHost::await(const std::string& what, const std::function<bool()>& condition) {
    // Most conditions start a process, so they are not polled at the usual rate.
    const auto paced = [&] { return sleep_for(250ms, {}) && condition(); };
    if (!eventually(paced, 120s)) throw Error("timed out waiting for {}", what);
}

Json TestHost::successful(const ApiResponse& response) {
    if (response.status / 100 != 2) throw Error("status {}: {}", response.status, response.body);
    return response.json();
}

}  // namespace qv::test
