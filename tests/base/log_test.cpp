#include "base/log.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "base/descriptor.h"
#include "base/file.h"
#include "base/text.h"
#include "base/time.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

#line 1 "/home/me/src/quorvane/src/rcon/rcon_client.cpp"
const log::Where in_rcon = log::Where::current();
#line 1 "/home/me/src/quorvane/src/parsers/urbanterror/parser.cpp"
const log::Where in_parser = log::Where::current();
#line 1 "../../src/main.cpp"
const log::Where in_main = log::Where::current();
#line 30 "log_test.cpp"

void set_filter(const char* text) {
    text ? setenv("QV_LOG", text, 1) : unsetenv("QV_LOG");
    log::start();
}

TEST(LogValues, are_truncated_when_very_long) {
    const log::Capture capture;
    log::warn("Refused", {{"name", std::string(100'000, 'x')}, {"next", 1}});
    EXPECT_LT(capture.text().size(), 5000U);
    EXPECT_TRUE(capture.text().ends_with("xx...[100000B] next=1\n"));
}

TEST(Log, shows_message_and_fields_on_one_line) {
    const log::Capture capture;
    log::info("Player kicked", {{"cid", 3}, {"name", "bob"}, {"reason", "too loud"}}, in_rcon);
    log::error("Stopped", {{"empty", ""}, {"ratio", 1.5}, {"on", true}}, in_main);
    log::warn("Odd line", {}, in_parser);
    EXPECT_EQ(capture.text(),
              " INFO rcon: Player kicked cid=3 name=bob reason=\"too loud\"\n"
              "ERROR main: Stopped empty=\"\" ratio=1.5 on=true\n"
              " WARN parsers: Odd line\n");
}

TEST(Log, escapes_values_that_could_forge_lines_or_fields) {
    const log::Capture capture;
    log::info("Name", {{"name", "a\nERROR main: b"}, {"id", "x=1"}, {"quote", "a\" b=\\"}},
              in_main);
    log::info("Name", {{"name", "\x1B[31m\u009B\xFF\u00E4"}}, in_main);
    EXPECT_EQ(capture.text(),
              " INFO main: Name name=\"a\\nERROR main: b\" id=\"x=1\" quote=\"a\\\" b=\\\\\"\n"
              " INFO main: Name name=\\u{1b}[31m\\u{9b}\uFFFD\u00E4\n");
}

TEST(Log, filters_by_level_and_module) {
    struct Case {
        const char* filter;
        log::Level rcon;  // the least level that is shown
        log::Level main;
    };
    using enum log::Level;
    for (const Case& c : {
             Case{nullptr, info, info},
             Case{"debug", debug, debug},
             Case{"WARN, rcon=debug", debug, warn},
             Case{"rcon=error", error, info},
             Case{"off,main=info", off, info},
             Case{"chatty", info, info},
             Case{"error,rcon=loud", info, info},
             Case{"", info, info},
         }) {
        set_filter(c.filter);
        for (const log::Level level : {debug, info, warn, error}) {
            EXPECT_EQ(log::enabled(level, in_rcon), level >= c.rcon) << (c.filter ? c.filter : "-");
            EXPECT_EQ(log::enabled(level, in_main), level >= c.main) << (c.filter ? c.filter : "-");
        }
    }
    set_filter(nullptr);
}

TEST(Log, writes_whole_lines_from_many_threads) {
    const test::TempDir directory;
    fflush(stdout);
    const Descriptor terminal(dup(STDOUT_FILENO));
    const Descriptor file(open((directory / "log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600));
    dup2(file.get(), STDOUT_FILENO);
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([] {
                const std::string value(500, 'x');
                for (int n = 0; n < 200; ++n) log::info("Line", {{"value", value}}, in_main);
            });
        }
    }
    dup2(terminal.get(), STDOUT_FILENO);

    const std::string text = read_file(directory / "log");
    const std::vector<std::string_view> written = lines(text);
    EXPECT_EQ(written.size(), 1600u);
    const std::string end = "Z  INFO main: Line value=" + std::string(500, 'x');
    for (const std::string_view line : written) {
        ASSERT_EQ(line.substr(23), end);
        ASSERT_TRUE(parse_rfc3339(line.substr(0, 24))) << line;
    }
}

}  // namespace
}  // namespace qv
