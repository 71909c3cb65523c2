#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "base/error.h"
#include "base/file.h"
#include "config/config.h"
#include "record/toml.h"
#include "support/file_size_limit.h"
#include "support/temp_dir.h"

namespace qv {
namespace {

using testing::HasSubstr;

const std::string original = R"(# a comment
[server]
rcon_password = "p"
public_ip = "192.0.2.1"
port = 27960
delay = 0.33

[quorvane]
bot_name = "b"
database = "sqlite://b.db"
logfile = ""

[[plugins]]
name = "first"
[[plugins]]
name = "second"
[plugins.settings]
since = 2026-01-31T18:00:00Z
at = 18:30:00
ratio = 1.0
"odd key" = "tab\there, \"quotes\", \\ and \u007f"
steps = [{ day = 2026-02-01 }, 2, "three"]
)";

class RewriteConfig : public testing::Test {
protected:
    RewriteConfig() { replace_file(path_, original, 0640); }

    std::string text() const { return read_file(path_); }

    test::TempDir directory_;
    const std::filesystem::path path_ = directory_ / "quorvane.toml";
};

TEST_F(RewriteConfig, applies_the_change_and_preserves_other_types) {
    EXPECT_TRUE(rewrite_config(path_, [](Json& file) {
        file["update"]["channel"] = "dev";
        file["server"]["delay"] = nullptr;
        file["plugins"].erase(0);
    }));

    EXPECT_EQ(text(), R"([[plugins]]
name = "second"

[plugins.settings]
at = 18:30:00
"odd key" = "tab\there, \"quotes\", \\ and \u007F"
ratio = 1.0
since = 2026-01-31T18:00:00Z
steps = [{ day = 2026-02-01 }, 2, "three"]

[quorvane]
bot_name = "b"
database = "sqlite://b.db"
logfile = ""

[server]
port = 27960
public_ip = "192.0.2.1"
rcon_password = "p"

[update]
channel = "dev"
)");
    struct stat facts;
    ASSERT_EQ(stat(path_.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0640u);
}

TEST_F(RewriteConfig, leaves_the_bytes_alone_without_a_change) {
    EXPECT_FALSE(rewrite_config(path_, [](Json& file) {
        file["server"]["port"] = 27960;
        file["server"]["rcon_ip"] = nullptr;
    }));
    EXPECT_EQ(text(), original);
}

TEST_F(RewriteConfig, refuses_what_would_no_longer_load) {
    const auto refusal = [&](const std::function<void(Json&)>& change) -> std::string {
        try {
            rewrite_config(path_, change);
            return "";
        } catch (const Error& error) {
            return error.what();
        }
    };
    EXPECT_THAT(refusal([](Json& file) { file.erase("server"); }), HasSubstr("`server`"));
    EXPECT_THAT(refusal([](Json& file) { file["update"]["channel"] = "Beta"; }),
                HasSubstr("Invalid [update] channel 'Beta'"));
    EXPECT_THAT(refusal([](Json& file) { file["server"]["port"] = 70000; }), HasSubstr("port"));
    EXPECT_EQ(text(), original);
}

TEST_F(RewriteConfig, leaves_the_old_file_when_the_disk_is_full_half_way) {
    {
        const test::FileSizeLimit disk_is_full(1000);
        EXPECT_THROW(
            rewrite_config(path_, [](Json& file) { file["web"]["note"] = std::string(5000, 'x'); }),
            Error);
    }
    EXPECT_EQ(text(), original);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory_.path()), {}), 1);
}

TEST_F(RewriteConfig, loses_no_change_of_writers_in_several_threads_and_processes) {
    const auto write_five = [&](int process) {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 5; ++i) {
            threads.emplace_back([this, key = fmt::format("key_{}", 5 * process + i)] {
                rewrite_config(path_, [&](Json& file) { file["web"][key] = true; });
            });
        }
    };
    std::vector<pid_t> processes;
    for (int process = 0; process < 6; ++process) {
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            write_five(process);
            _exit(0);
        }
        processes.push_back(child);
    }
    for (const pid_t process : processes) {
        int status = -1;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }

    EXPECT_EQ(record::from_toml<Json>(text())["web"].size(), 30u);
    EXPECT_NO_THROW(QuorvaneConfig::from_file(path_));
}

TEST_F(RewriteConfig, turns_a_legacy_update_switch_on) {
    struct Case {
        std::string update;
        bool changed;
    };
    for (const auto& [update, changed] : std::vector<Case>{
             {"[update]\nenabled = false\n", true},
             {"[update]\nenabled = true\n", false},
             {"[update]\nchannel = 'dev'\n", false},
             {"", false},
         }) {
        replace_file(path_, original + update);
        EXPECT_EQ(QuorvaneConfig::migrate_update_enabled_default(path_), changed) << update;
        EXPECT_EQ(text() == original + update, !changed);
        EXPECT_TRUE(QuorvaneConfig::from_file(path_).update.enabled);
    }
}

}  // namespace
}  // namespace qv
