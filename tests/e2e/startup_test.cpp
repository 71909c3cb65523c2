#include <gmock/gmock.h>
#include <sys/stat.h>

#include <string>
#include <vector>

#include "base/file.h"
#include "base/process.h"
#include "support/api_client.h"
#include "support/eventually.h"
#include "support/free_port.h"
#include "support/paths.h"
#include "support/program.h"
#include "support/temp_dir.h"

// Output and exit status when the process cannot start or only prints information.
namespace qv {
namespace {

using testing::AnyOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

class StartUp : public testing::Test {
protected:
    ProcessResult run(std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), test::quorvane_executable());
        ProcessOptions options;
        options.directory = directory_.path();
        options.environment = {"QV_LOG=info"};
        return run_process(arguments, options);
    }

    test::TempDir directory_;
};

const std::string server = R"(
[server]
public_ip = "127.0.0.1"
port = 27960
rcon_password = "hunter2"
)";
const std::string minimal = R"(
[quorvane]
bot_name = "b"
database = "sqlite://b.db"
logfile = ""
)" + server;

TEST_F(StartUp, prints_its_build_hash) {
    const auto result = run({"--build-hash", "missing.toml", "--mode", "MASTER"});
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.errors, "");
    EXPECT_THAT(result.output, HasSubstr("Quorvane v2.0.0 (build 2.0.0-"));
    EXPECT_THAT(result.output.substr(result.output.find("====\n") + 5),
                MatchesRegex("2\\.0\\.0-[0-9a-f]{8}-[0-9]{14}\n"));
}

TEST_F(StartUp, runs_on_when_the_reader_of_its_output_ends) {
    const std::uint16_t port = test::free_port();
    replace_file(directory_ / "bot.toml", minimal + fmt::format(R"(
[update]
enabled = false
[web]
enabled = true
bind_address = "127.0.0.1"
port = {}
)",
                                                                port));
    // This process ignores SIGPIPE, which its children would inherit.
    const test::Program bot({"/usr/bin/env", "--default-signal=PIPE", "-C", directory_.path(),
                             "/bin/bash", "-c", "exec \"$0\" bot.toml > >(head -n 1)",
                             test::quorvane_executable()});
    const test::ApiClient api(fmt::format("http://127.0.0.1:{}/api/v1", port));
    EXPECT_TRUE(test::eventually([&] { return api.get("/setup/status").status == 200; }));
}

TEST_F(StartUp, opens_closed_standard_streams_before_any_other_file) {
    const std::string never_written = directory_ / "pipe";
    ASSERT_EQ(::mkfifo(never_written.c_str(), 0600), 0);
    const test::Program bot({"/bin/bash", "-c", "exec \"$0\" \"$1\" <&- >&- 2>&-",
                             test::quorvane_executable(), never_written});
    EXPECT_TRUE(test::eventually([&] {
        std::error_code ignored;
        const auto output = fmt::format("/proc/{}/fd/1", bot.pid());
        return std::filesystem::read_symlink(output, ignored) == "/dev/null";
    }));
}

TEST_F(StartUp, prints_help) {
    const auto result = run({"--help"});
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.errors, "");
    for (const char* part :
         {"Game server administration bot", "CONFIG", "quorvane.toml",
          "Path to the configuration file", "--mode MODE",
          "Run mode: standalone (default), master, or client", "Print the build hash and exit"}) {
        EXPECT_THAT(result.output, HasSubstr(part));
    }
}

TEST_F(StartUp, refuses_arguments_that_it_does_not_know) {
    struct Case {
        std::vector<std::string> arguments;
        std::string reason;
    };
    for (const auto& [arguments, reason] : std::vector<Case>{
             {{"--mode", "Clients"},
              "unknown run mode 'clients': expected standalone, master, client, or hub"},
             {{"--mode"}, "--mode"},
             {{"--version"}, "--version"},
             {{"a.toml", "b.toml"}, "b.toml"},
         }) {
        const auto result = run(arguments);
        EXPECT_EQ(result.status, 2) << reason;
        EXPECT_THAT(result.errors, HasSubstr(reason));
        EXPECT_THAT(result.errors, HasSubstr("Usage: quorvane"));
        EXPECT_THAT(result.output, Not(HasSubstr("Run mode")));
    }
}

TEST_F(StartUp, refuses_a_file_that_does_not_load) {
    struct Case {
        std::string text;
        std::string reason;
    };
    for (const auto& [text, reason] : std::vector<Case>{
             {"", "missing field `quorvane`"},
             {minimal.substr(0, minimal.find("[server]")), "missing field `server`"},
             {"[quorvane]\nlogfile = ''\n" + server,
              "quorvane: missing field `bot_name` at line 1 column 1"},
             {minimal + "delay = 'x'",
              "server.delay: invalid type: string \"x\", expected f64 at line 11 column 9"},
             {minimal + "[update]\nchannel = 'Beta'",
              "Invalid [update] channel 'Beta' — expected one of: production, beta, alpha, dev"},
             {"[server]\nrcon_password = hunter2",
              "Error while parsing value: could not determine value type at line 2 column 17"},
             {"[server]\nrcon_password = 77777777777777777777",
              "integer out of range at line 2 column 37"},
             {"[server]\npublic_ip = ''\nport = 1\nrcon_password = 77777\n",
              "server.rcon_password: invalid type: ***, expected a string at line 4 column 17"},
             {"[server]\nport = '''1\nrcon_password = 'hunter2'\n'''",
              "server.port: invalid type: ***, expected u16 at line 2 column 8"},
         }) {
        replace_file(directory_ / "bot.toml", text);
        const auto result = run({"bot.toml"});
        EXPECT_EQ(result.status, 1);
        EXPECT_EQ(result.errors,
                  "ERROR: Could not load config file 'bot.toml': " + reason +
                      "\nUsage: quorvane [--mode standalone|master|client] [config.toml]\n");
        EXPECT_THAT(result.output, HasSubstr("Failed to load configuration path=bot.toml error="));
        EXPECT_THAT(result.output + result.errors,
                    Not(AnyOf(HasSubstr("hunter"), HasSubstr("7777"))));
    }
}

TEST_F(StartUp, names_the_default_file_when_there_is_none) {
    const auto result = run({});
    EXPECT_EQ(result.status, 1);
    EXPECT_THAT(result.errors,
                HasSubstr("'quorvane.toml': No such file or directory (os error 2)\n"));
    EXPECT_THAT(result.output, HasSubstr("Run mode mode=standalone\n"));
}

TEST_F(StartUp, refuses_a_file_without_what_its_run_mode_needs) {
    const std::string paths = "tls_cert = 'c'\ntls_key = 'k'\nca_cert = 'a'\n";
    const std::string no_paths = "tls_cert = 'c'\ntls_key = ''\nca_cert = 'a'\n";
    const std::string url = "master_url = 'https://m:9443'\n";
    const std::string no_url = "master_url = ''\n";

    struct Case {
        std::string mode;
        std::string table;
        std::string reason;
    };
    for (const auto& [mode, table, reason] : std::vector<Case>{
             {"master", "", "ERROR: Master mode requires a [master] config section"},
             {"client", "",
              "ERROR: Client mode requires a [client] config section with master_url and TLS "
              "paths"},
             {"client", "[client]\nserver_name = ''\n" + no_url + paths,
              "ERROR: Client mode requires master_url in [client]"},
             {"client", "[client]\nserver_name = ''\n" + url + no_paths,
              "ERROR: Client mode requires tls_cert, tls_key, and ca_cert paths in [client]"},
             {"client", "[client]\nserver_name = ''\n" + url + paths,
              "ERROR: Client mode requires server_name in [client]"},
             {"hub", "",
              "ERROR: Hub mode requires a [hub] config section with master_url and TLS paths"},
             {"hub", "[hub]\nhub_name = ''\n" + no_url + paths,
              "ERROR: Hub mode requires master_url in [hub]"},
             {"hub", "[hub]\nhub_name = ''\n" + url + no_paths,
              "ERROR: Hub mode requires tls_cert, tls_key, and ca_cert paths in [hub]"},
             {"hub", "[hub]\nhub_name = ''\n" + url + paths,
              "ERROR: Hub mode requires hub_name in [hub]"},
             {"hub", "[hub]\nhub_name = 'h'\n" + url + paths,
              "Error: c: No such file or directory (os error 2)"},
         }) {
        replace_file(directory_ / "quorvane.toml", minimal + table);
        const auto result = run({"--mode", mode});
        EXPECT_EQ(result.status, 1);
        EXPECT_EQ(result.errors, reason + "\n");
        EXPECT_THAT(result.output, HasSubstr("Configuration loaded bot=b"));
    }
}

}  // namespace
}  // namespace qv
