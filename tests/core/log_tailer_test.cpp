#include "core/log_tailer.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <stop_token>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/guarded.h"
#include "support/eventually.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

struct LogTail : testing::Test {
    test::TempDir directory;
    fs::path log = directory / "games.log";
    LogTailer tailer{log, 2ms};

    void append(std::string_view text) { std::ofstream(log, std::ios::app) << text; }
    void replace(std::string_view text) { std::ofstream(log, std::ios::trunc) << text; }

    // The lines that are available without waiting.
    std::vector<std::string> lines() { return lines(tailer); }
    static std::vector<std::string> lines(LogTailer& tailer) {
        std::stop_source stopped;
        stopped.request_stop();
        std::vector<std::string> found;
        while (auto line = tailer.next_line(stopped.get_token())) found.push_back(*line);
        return found;
    }
    // The lines that are available once a copy counts as complete.
    static std::vector<std::string> settled_lines(LogTailer& tailer) {
        std::vector<std::string> found;
        for (int poll = 0; poll < 40; ++poll) {
            for (std::string& line : lines(tailer)) found.push_back(std::move(line));
        }
        return found;
    }
};

TEST_F(LogTail, delivers_what_is_appended_once_its_line_is_complete) {
    append("old\n");
    tailer.start();
    append("one\r\n\n\r\ntw");
    EXPECT_THAT(lines(), ElementsAre("one"));
    append("o\nthree\n");
    EXPECT_THAT(lines(), ElementsAre("two", "three"));
}

TEST_F(LogTail, delivers_a_line_that_was_incomplete_at_start) {
    append("old\nsay: 3 Rico: say: 4 Ana:");
    tailer.start();
    append(" !quit\n");
    EXPECT_THAT(lines(), ElementsAre("say: 3 Rico: say: 4 Ana: !quit"));
}

TEST_F(LogTail, reads_a_renamed_log_to_its_end_and_the_new_one_from_its_start) {
    append("old\n");
    tailer.start();
    append("one\n");
    fs::rename(log, directory / "games.log.1");
    EXPECT_THAT(lines(), ElementsAre("one"));
    // Rotation creates the new file while the game server still writes to the old one.
    replace("");
    std::ofstream(directory / "games.log.1", std::ios::app) << "two\n";
    EXPECT_THAT(lines(), ElementsAre("two"));
    std::ofstream(directory / "games.log.1", std::ios::app) << "three\nhalf";
    append("a line that is longer than the whole old file\nfour\n");
    EXPECT_THAT(lines(),
                ElementsAre("three", "a line that is longer than the whole old file", "four"));
}

TEST_F(LogTail, repeats_nothing_from_a_copy_of_the_log) {
    const fs::path copy = directory / "copy";
    const auto rename_over = [&](const std::string& text) {
        std::ofstream(copy) << text;
        fs::rename(copy, log);
        return lines();
    };
    const std::string begin(20'000, 'x');
    append(begin + "\n!restart\nha");
    tailer.start();
    EXPECT_THAT(rename_over(begin + "\n!restart\nhalf\nha"), ElementsAre("half"));
    for (const std::size_t size : {0, 10'000, 20'000}) {  // written in place
        replace(begin.substr(0, size));
        EXPECT_THAT(lines(), IsEmpty()) << size;
    }
    append("\n!restart\nhalf\nhalf\n");
    EXPECT_THAT(lines(), ElementsAre("half"));
    EXPECT_THAT(rename_over(begin + "\n!restart\n"), IsEmpty()) << "an older copy";
    append("half\nhalf\nnew\n");
    EXPECT_THAT(lines(), ElementsAre("new"));

    rename_over("0:00 InitGame\n" + begin + "\n!restart\n");
    EXPECT_THAT(settled_lines(tailer), ElementsAre("0:00 InitGame", begin, "!restart"));
}

TEST_F(LogTail, repeats_nothing_from_an_edited_log_and_hears_what_follows) {
    std::string text;
    for (int i = 0; i < 100'000; ++i) text += "12:34 say: 0 Ann: line " + std::to_string(i) + "\n";
    const std::size_t second_line = text.find('\n') + 1;
    const std::pair<const char*, std::string> edits[] = {
        {"the first line removed", text.substr(second_line)},
        {"the last lines", text.substr(text.size() - 50'000)},
        {"the last line removed", text.substr(0, text.rfind('\n', text.size() - 2) + 1)},
        {"a much older text", text.substr(0, text.find("2000\n") + 5)},
        {"a copy that stopped", text.substr(0, 50'000)},
    };
    for (const auto& [name, edited] : edits) {
        replace(text);
        LogTailer follower(log, 2ms);
        follower.start();
        replace(edited);
        EXPECT_THAT(settled_lines(follower), IsEmpty()) << name;
        if (!edited.ends_with('\n')) replace(text);
        append("!help\n");
        EXPECT_THAT(settled_lines(follower), ElementsAre("!help")) << name;
    }
}

TEST_F(LogTail, starts_over_after_a_truncation) {
    append("a long line before\n");
    tailer.start();
    append("one\nhalf");
    EXPECT_THAT(lines(), ElementsAre("one"));
    replace("two\n");
    EXPECT_THAT(lines(), ElementsAre("two"));
    replace("a line that is longer than the whole old text\nthree\n");
    EXPECT_THAT(lines(), ElementsAre("a line that is longer than the whole old text", "three"));
}

TEST_F(LogTail, misses_and_repeats_nothing_while_the_log_is_written_and_rotated) {
    append("0\n");
    tailer.start();
    Guarded<std::vector<std::string>> seen;
    const std::jthread reader([&](const std::stop_token& stop) {
        while (auto line = tailer.next_line(stop)) {
            seen.change([&](auto& all) { all.push_back(*std::move(line)); });
        }
    });
    std::vector<std::string> written;
    const auto all_is_read = [&] {
        return test::eventually([&] { return seen.get() == written; });
    };
    for (int turn = 0; turn < 300; ++turn) {
        const std::string line = "say: 3 Rico: " + std::to_string(turn);
        written.push_back(line + "\uFFFD!");
        append(line);
        if (turn % 3 == 0) std::this_thread::sleep_for(1ms);  // read while it is half written
        append("\xff!\n");
        if (turn % 50 == 20) fs::rename(log, directory / ("games.log." + std::to_string(turn)));
        if (turn % 50 == 40) {
            ASSERT_TRUE(all_is_read());
            written.push_back("short " + std::to_string(turn));
            replace(written.back() + "\n");
            ASSERT_TRUE(all_is_read());
        }
    }
    EXPECT_TRUE(all_is_read()) << testing::PrintToString(seen.get());
}

TEST_F(LogTail, repairs_invalid_bytes_and_skips_endless_lines) {
    append("");
    tailer.start();
    append("say: 3 R\xffico: hi\n");
    EXPECT_THAT(lines(), ElementsAre("say: 3 R\uFFFDico: hi"));
    append("say: 3 Rico: " + std::string(200'000, 'x'));
    EXPECT_THAT(lines(), IsEmpty());
    append("say: 4 Ana: !quit\nafter\n");
    EXPECT_THAT(lines(), ElementsAre("after"));
}

TEST_F(LogTail, waits_for_a_line_or_a_stop_request) {
    append("");
    tailer.start();
    std::stop_source stop;
    std::jthread server([&] {
        std::this_thread::sleep_for(20ms);
        append("one\n");
    });
    EXPECT_EQ(tailer.next_line(stop.get_token()), "one");
    server = std::jthread([&] {
        std::this_thread::sleep_for(20ms);
        stop.request_stop();
    });
    EXPECT_EQ(tailer.next_line(stop.get_token()), std::nullopt);
}

// Simulates a network file system outage: the open descriptor fails, but the file still exists.
TEST_F(LogTail, resumes_after_its_descriptor_fails) {
    append("old\n");
    tailer.start();
    append("one\nha");
    EXPECT_THAT(lines(), ElementsAre("one"));
    for (const auto& open : fs::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        if (fs::read_symlink(open, gone) != fs::canonical(log)) continue;
        const int unreadable = ::open(log.c_str(), O_WRONLY | O_CLOEXEC);
        ::dup2(unreadable, std::stoi(open.path().filename()));
        ::close(unreadable);
    }
    append("lf\n");
    EXPECT_THAT(lines(), IsEmpty());
    EXPECT_THAT(lines(), ElementsAre("half"));
}

TEST_F(LogTail, reads_a_file_that_is_created_later) {
    EXPECT_THROW(tailer.start(), Error);
    EXPECT_THAT(lines(), IsEmpty());
    append("one\n");
    EXPECT_THAT(lines(), ElementsAre("one"));
}

}  // namespace
}  // namespace qv
