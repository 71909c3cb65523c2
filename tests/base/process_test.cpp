#include "base/process.h"

#include <fcntl.h>

#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/file.h"
#include "base/text.h"
#include "base/thread.h"

namespace qv {
namespace {

using namespace std::chrono_literals;

ProcessResult shell(const std::string& script, ProcessOptions options = {}) {
    return run_process({"/bin/sh", "-c", script}, std::move(options));
}

// False for a zombie too.
bool runs(const std::string& process) {
    const std::filesystem::path status = "/proc/" + std::string(trim(process)) + "/stat";
    return std::filesystem::exists(status) && read_file(status).find(") Z ") == std::string::npos;
}

TEST(Process, passes_arguments_verbatim) {
    const ProcessResult result = run_process({"printf", "%s|", "a b", "$(id)", "", "*"});
    EXPECT_EQ(result.output, "a b|$(id)||*|");
    EXPECT_EQ(result.status, 0);
}

TEST(Process, reports_the_exit_status) {
    const ProcessResult failed = shell("echo out; echo bad >&2; exit 3");
    EXPECT_EQ(failed.status, 3);
    EXPECT_EQ(failed.output, "out\n");
    EXPECT_EQ(failed.errors, "bad\n");
    EXPECT_EQ(shell("kill -TERM $$").status, 128 + SIGTERM);
}

TEST(Process, transfers_more_than_the_pipe_capacity) {
    ProcessOptions options;
    options.input = std::string(3'000'000, 'x') + "end";
    const std::string input = options.input;
    const ProcessResult result = shell("tee /dev/stderr", std::move(options));
    EXPECT_TRUE(result.output == input);
    EXPECT_TRUE(result.errors == input);
}

TEST(Process, tolerates_unread_input) {
    ProcessOptions options;
    options.input = std::string(1'000'000, 'x');
    EXPECT_EQ(shell("exec <&-; echo done", std::move(options)).output, "done\n");
}

TEST(Process, keeps_output_up_to_its_limit) {
    ProcessOptions options;
    options.output_limit = 10;
    std::size_t received = 0;
    options.on_output = [&](std::string_view piece) { received += piece.size(); };
    const ProcessResult result = shell("head -c 1000000 /dev/zero", std::move(options));
    EXPECT_EQ(result.output, std::string(10, '\0'));
    EXPECT_EQ(received, 1'000'000u);
}

TEST(Process, kills_the_process_group_on_timeout) {
    ProcessOptions options;
    options.timeout = 300ms;
    const ProcessResult result =
        shell("trap '' TERM; sleep 60 & echo $!; wait", std::move(options));
    EXPECT_TRUE(result.timed_out);
    EXPECT_EQ(result.status, 128 + SIGKILL);
    // The kernel may take a moment to end what was killed.
    for (int i = 0; i < 500 && runs(result.output); ++i) std::this_thread::sleep_for(10ms);
    EXPECT_FALSE(runs(result.output));
}

TEST(Process, ends_when_asked_to_stop) {
    std::stop_source source;
    ProcessOptions options;
    options.stop = source.get_token();
    options.on_output = [&](std::string_view) { source.request_stop(); };
    const auto started = std::chrono::steady_clock::now();
    EXPECT_TRUE(shell("echo; exec sleep 60", std::move(options)).timed_out);
    EXPECT_LT(std::chrono::steady_clock::now() - started, 10s);
}

TEST(Process, does_not_wait_for_background_children) {
    const auto started = std::chrono::steady_clock::now();
    const ProcessResult result = shell("sleep 60 & echo $!");
    EXPECT_LT(std::chrono::steady_clock::now() - started, 10s);
    EXPECT_TRUE(runs(result.output));
    kill(parse_number<pid_t>(trim(result.output)).value(), SIGKILL);
}

TEST(Process, inherits_only_standard_descriptors) {
    const Descriptor forgotten(open("/dev/null", O_RDONLY));  // without close-on-exec
    const ProcessResult result = run_process({"ls", "/proc/self/fd"});
    EXPECT_EQ(result.output, "0\n1\n2\n3\n") << "3 is the directory that ls reads";
}

TEST(Process, applies_directory_and_environment) {
    ProcessOptions options;
    options.directory = "/usr";
    options.environment = {"HOME=/nowhere", "QV_TEST=a=b"};
    EXPECT_EQ(shell("pwd; echo $HOME $QV_TEST; env | grep -c ^HOME=", std::move(options)).output,
              "/usr\n/nowhere a=b\n1\n");
}

TEST(Process, reports_a_program_that_cannot_be_started) {
    for (const char* program : {"/no/such/program", "/etc/passwd", "no-such-program"}) {
        EXPECT_THROW(run_process({program}), Error) << program;
    }
}

TEST(Process, leaves_no_process_behind_when_a_listener_fails) {
    ProcessOptions options;
    std::string process;
    options.on_output = [&](std::string_view piece) {
        process = piece;
        throw Error("enough");
    };
    EXPECT_THROW(shell("echo $$; exec sleep 60", std::move(options)), Error);
    EXPECT_FALSE(runs(process));
}

TEST(Process, runs_many_at_once) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.push_back(start_thread("runner", [i](std::stop_token) {
            for (int n = 0; n < 10; ++n) {
                const std::string text = std::to_string(i * 100 + n);
                EXPECT_EQ(run_process({"echo", text}).output, text + "\n");
            }
        }));
    }
}

}  // namespace
}  // namespace qv
