#include "update/install.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "base/build_id.h"
#include "base/file.h"
#include "base/log.h"
#include "base/text.h"
#include "config/config.h"
#include "net/sha256.h"
#include "support/eventually.h"
#include "support/file_size_limit.h"
#include "support/update_server.h"
#include "update/update_loop.h"

namespace qv::update {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;
using Stage = InstallError::Stage;

class Update : public testing::Test {
protected:
    Update() {
        replace_file(executable_, "old build", 0755);
        test::write_fake_build(release_, 100'000);
        server_.publish(release_);
    }

    PlatformBinary offer() const {
        return check_for_update(server_.url() + "//", "beta", build_hash()).value().target;
    }

    void expect_failure(const PlatformBinary& target, Stage stage, const std::string& message) {
        try {
            install_update(target, {}, executable_);
            ADD_FAILURE() << "installed despite " << message;
        } catch (const InstallError& error) {
            EXPECT_EQ(error.stage, stage);
            EXPECT_THAT(error.what(), HasSubstr(message));
        }
        EXPECT_EQ(read_file(executable_), "old build");
        EXPECT_EQ(installed_files(), 1);
    }

    long installed_files() const {
        return std::distance(fs::directory_iterator(bin_.path()), fs::directory_iterator());
    }

    test::UpdateServer server_;
    test::TempDir bin_;
    const fs::path executable_ = bin_ / "quorvane";
    const fs::path release_ = server_.directory() / "release";
    const fs::path manifest_ = server_.directory() / "beta/latest.json";
};

TEST_F(Update, installs_a_published_build_and_leaves_no_other_file) {
    replace_file(bin_ / ".qv-update-tmp", "stale");
    replace_file(bin_ / "quorvane.old", "stale");
    install_update(offer(), {}, executable_);

    EXPECT_EQ(read_file(executable_), read_file(release_));
    EXPECT_EQ(fs::status(executable_).permissions(), fs::perms(0755));
    EXPECT_EQ(installed_files(), 1);
}

TEST_F(Update, skips_the_download_when_another_process_installed_the_build) {
    PlatformBinary target = offer();
    fs::copy_file(release_, executable_, fs::copy_options::overwrite_existing);
    target.url += "-missing";
    EXPECT_NO_THROW(install_update(target, {}, executable_));
}

TEST_F(Update, does_not_delay_a_change_of_the_configuration_beside_the_executable) {
    const fs::path config = bin_ / "quorvane.toml";
    replace_file(config, R"(
quorvane = {bot_name = "b", database = "sqlite://:memory:", logfile = ""}
server = {public_ip = "127.0.0.1", port = 1, rcon_password = "x"}
)");
    const net::HttpServer server(
        {.name = "download", .address = "127.0.0.1:0"}, [&](const net::Request&) {
            rewrite_config(config, [](Json& file) { file["quorvane"]["bot_name"] = "renamed"; });
            return net::Response{404, "", ""};
        });
    const std::string url = fmt::format("http://127.0.0.1:{}", server.port());
    EXPECT_THROW(install_update({url, std::string(64, '0')}, {}, executable_), InstallError);
    EXPECT_THAT(read_file(config), HasSubstr("renamed"));
}

TEST_F(Update, waits_for_that_of_another_executable_in_the_directory) {
    const fs::path other = bin_ / "other";
    replace_file(other, "old build", 0755);
    const std::string build = read_file(release_);
    PlatformBinary target = offer();
    std::atomic<int> downloads = 0;
    std::future<void> second;
    const net::HttpServer server(
        {.name = "download", .address = "127.0.0.1:0"}, [&](const net::Request&) {
            if (++downloads == 1) {
                second = std::async(std::launch::async, [&] { install_update(target, {}, other); });
                EXPECT_FALSE(test::eventually([&] { return downloads == 2; }, 200ms));
            }
            return net::Response{200, "", build};
        });
    target.url = fmt::format("http://127.0.0.1:{}", server.port());
    install_update(target, {}, executable_);
    second.get();
    EXPECT_EQ(read_file(executable_), build);
    EXPECT_EQ(read_file(other), build);
}

TEST_F(Update, keeps_the_old_build_when_the_download_is_bad) {
    const PlatformBinary good = offer();
    expect_failure({good.url, std::string(64, '0')}, Stage::Download,
                   "SHA-256 mismatch: expected 00");
    expect_failure({good.url + "x", good.sha256}, Stage::Download,
                   "Download failed with HTTP 404 Not Found");
    fs::resize_file(server_.directory() / "beta/quorvane", 50'000);
    expect_failure(good, Stage::Download, "SHA-256 mismatch");
}

TEST_F(Update, keeps_the_old_build_when_the_disk_is_full) {
    const PlatformBinary target = offer();
    const log::Capture log;
    const test::FileSizeLimit disk_is_full(1000);
    expect_failure(target, Stage::Download, "File too large");
}

TEST_F(Update, refuses_a_build_that_cannot_start) {
    for (const std::string content : {"#!/bin/sh\nexit 127\n", "#!/missing/interpreter\n"}) {
        const auto build = server_.directory() / "broken";
        replace_file(build, content);
        expect_failure({server_.url() + "/broken", net::sha256_hex_of_file(build)}, Stage::Apply,
                       "cannot start on this host");
    }
}

TEST_F(Update, a_slow_server_delays_the_start_only_up_to_a_limit) {
    const std::string manifest = read_file(manifest_);
    for (const char* slow_path : {"/beta/latest.json", "/beta/quorvane"}) {
        std::atomic<bool> has_started = false;
        const net::HttpServer server(
            {.name = "slow", .address = "127.0.0.1:0"}, [&](const net::Request& request) {
                if (request.path == slow_path) test::eventually([&] { return has_started.load(); });
                if (request.path != "/beta/latest.json") return net::Response{404, "", ""};
                const std::string own_url = "http://" + std::string(request.header("host"));
                return net::Response{200, "", replace_all(manifest, server_.url(), own_url)};
            });
        const log::Capture log;
        startup_update_check({.url = fmt::format("http://127.0.0.1:{}", server.port())}, 300ms);
        has_started = true;
        EXPECT_THAT(log.text(), HasSubstr("time limit")) << slow_path;
        EXPECT_THAT(log.text(), HasSubstr("stopped")) << slow_path;
    }
}

TEST_F(Update, offers_only_another_build_of_the_channel_for_this_platform) {
    const Json published = Json::parse(read_file(manifest_));
    const struct {
        const char* patch;
        bool offered;
    } cases[] = {
        {R"({"channel": null, "extra": 1})", true},
        {R"({"build_hash": "1.0.0-older"})", true},
        {R"({"build_hash": "current"})", false},
        {R"({"channel": "Beta"})", false},
        {R"({"platforms": {"linux-x86_64": null}})", false},
    };
    for (const auto& [patch, offered] : cases) {
        Json manifest = published;
        manifest.merge_patch(Json::parse(patch));
        replace_file(manifest_, manifest.dump());
        EXPECT_EQ(check_for_update(server_.url(), "beta", "current").has_value(), offered) << patch;
    }
}

TEST_F(Update, reports_why_a_check_failed) {
    replace_file(manifest_, R"({"version": "1"})");
    const struct {
        std::string url;
        const char* channel;
        const char* message;
    } cases[] = {
        {server_.url(), "beta", "missing field `build_hash`"},
        {server_.url(), "dev", "Update server returned HTTP 404 Not Found"},
        {"https://updates.quorvane.invalid/api", "beta", "no update server is configured"},
    };
    for (const auto& item : cases) {
        EXPECT_THAT([&] { check_for_update(item.url, item.channel, ""); },
                    testing::ThrowsMessage<Error>(HasSubstr(item.message)));
    }
}

}  // namespace
}  // namespace qv::update
