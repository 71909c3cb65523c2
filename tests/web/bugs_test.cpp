#include "model/bugs.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/environment.h"
#include "support/fake_systemd.h"
#include "web_app.h"

namespace qv::web {
namespace {

using namespace std::chrono_literals;

int submit(const WebApp& app, const std::string& peer, const std::string& forwarded_for) {
    return app.router
        .handle(
            {.method = "POST",
             .path = "/api/v1/bug-reports",
             .headers = {{"content-type", "application/json"}, {"x-forwarded-for", forwarded_for}},
             .body = R"({"title": "It breaks"})",
             .peer_address = peer})
        .status;
}

TEST(BugReports, are_limited_per_address_and_only_a_local_proxy_names_it) {
    const WebApp app;
    for (int i = 0; i < 5; ++i) EXPECT_EQ(submit(app, "192.0.2.1", std::to_string(i)), 201);
    EXPECT_EQ(submit(app, "192.0.2.1", "192.0.2.2"), 429);
    EXPECT_EQ(submit(app, "127.0.0.1", " 192.0.2.1, 10.0.0.1"), 429);
    EXPECT_EQ(submit(app, "127.0.0.1", "192.0.2.2"), 201);
}

TEST(RateLimiter, frees_a_slot_when_an_event_leaves_the_window) {
    RateLimiter limiter(2, 1h);
    const auto start = RateLimiter::Clock::now();
    EXPECT_TRUE(limiter.try_acquire("a", start));
    EXPECT_TRUE(limiter.try_acquire("a", start + 30min));
    EXPECT_FALSE(limiter.try_acquire("a", start + 59min));
    EXPECT_TRUE(limiter.try_acquire("a", start + 60min));
    EXPECT_FALSE(limiter.try_acquire("a", start + 61min));
}

TEST(BugReports, are_normalised_edited_and_deleted) {
    WebApp app;
    app.post("/api/v1/bug-reports",
             R"({"title": " t ", "steps": " s ", "severity": "HIGH", "reporter_email": " "})");
    EXPECT_EQ(app.as("admin").put("/api/v1/bug-reports/1", R"({"status": "triaged"})").status, 200);

    const Json report = Json::parse(app.get("/api/v1/bug-reports/1").body)["report"];
    EXPECT_EQ(Json({report["title"], report["steps"], report["severity"], report["reporter_email"],
                    report["status"]}),
              Json({"t", "s", "normal", nullptr, "triaged"}));
    EXPECT_EQ(app.get("/api/v1/bug-reports?status=new").body, R"({"reports":[]})");
    EXPECT_EQ(Json::parse(app.get("/api/v1/bug-reports?status=x").body)["reports"].size(), 1u);

    EXPECT_EQ(app.send("DELETE", "/api/v1/bug-reports/1").status, 200);
    EXPECT_EQ(app.get("/api/v1/bug-reports/1").status, 404);
}

// Otherwise it would push its branch, and keep other jobs from starting.
TEST(BugReports, are_deleted_with_a_fix_job_that_runs_or_starts_at_that_moment) {
    const test::TempDir directory;
    test::write_fake_command(directory / "git", "#!/bin/sh\nexec sleep 600\n");
    const test::ScopedEnvironment path(
        "PATH", fmt::format("{}:{}", directory.path().string(), std::getenv("PATH")));
    QuorvaneConfig config;
    config.master.emplace();
    config.aibug = {.enabled = true, .repo_dir = directory.path(), .work_dir = directory / "work"};
    WebApp app(WebApp::Mode::Master, config);
    app.as("admin");
    const auto approve = [&](Storage::Id id) {
        return app.post(fmt::format("/api/v1/bug-reports/{}/approve", id), "{}").status;
    };
    for (int round = 0; round < 20; ++round) {
        const Storage::Id id = app.storage->create_bug_report({});
        std::jthread approval([&] { approve(id); });
        if (round == 0) approval.join();
        std::this_thread::sleep_for(round * 100us);  // another moment of the approval each time
        EXPECT_EQ(app.send("DELETE", fmt::format("/api/v1/bug-reports/{}", id)).status, 200);
    }
    EXPECT_EQ(approve(app.storage->create_bug_report({})), 200) << "another job is running";
}

TEST(BugReports, refuse_invalid_requests_and_change_nothing) {
    WebApp app;
    app.as("admin").post("/api/v1/bug-reports", R"({"title": "original"})");
    const struct {
        const char* method;
        std::string path;
        Json body;
        int status;
        const char* error;
    } cases[] = {
        {"POST", "/bug-reports", {{"title", "  "}}, 400, "Title is required"},
        {"POST", "/bug-reports", {{"title", std::string(201, 'x')}}, 400, "Input too long"},
        {"PUT", "/bug-reports/1", {{"title", "new"}, {"severity", "x"}}, 400, "Invalid severity"},
        {"PUT", "/bug-reports/1", {{"admin_notes", std::string(8001, 'x')}}, 400, "Notes too long"},
        {"PUT", "/bug-reports/2", {{"title", ""}}, 404, "Not found"},
        {"POST", "/bug-reports/1/approve", Json::object(), 503, "runner is disabled"},
        {"POST", "/bug-jobs/1/cancel", {}, 404, "No running job with that id"},
    };
    for (const auto& item : cases) {
        const Response response = app.send(item.method, "/api/v1" + item.path, item.body.dump());
        EXPECT_EQ(response.status, item.status) << item.error;
        EXPECT_NE(response.body.find(item.error), std::string::npos) << response.body;
    }
    EXPECT_EQ(app.storage->get_bug_report(1)->title, "original");
}

}  // namespace
}  // namespace qv::web
