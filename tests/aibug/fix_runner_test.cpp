#include "aibug/fix_runner.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>

#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "model/bugs.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/temp_dir.h"

namespace qv::aibug {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// Real git with a bare repository as origin. The assistant and the gates are shell scripts.
class FixJobs : public testing::Test {
protected:
    FixJobs() {
        shell(R"sh(
            git init -q --bare -b main origin.git
            git clone -q origin.git repo
            cd repo
            mkdir ui && touch ui/package.json
            printf '#!/bin/sh\n[ "$1" != lint ] && [ ! -e "break-$1" ]\n' >dev && chmod +x dev
            echo 'echo "published $4"' >build-and-publish-dev.sh
            git add -A && git -c user.name=t -c user.email=t@localhost commit -qm first
            git push -q origin HEAD:main)sh");
        test::write_fake_command(directory_ / "npm", "#!/bin/sh\n");
        ::setenv("PATH", (directory_.path().string() + ":" + original_path_).c_str(), 1);

        settings_.repo_dir = directory_ / "repo/";
        settings_.work_dir = directory_ / "work//";
        settings_.copilot_bin = directory_ / "assistant";
        runner_.emplace(*storage_, settings_);
        report_.title = "It breaks";
        report_.status = "new";
        report_.id = storage_->create_bug_report(report_);
    }
    ~FixJobs() override {
        runner_.reset();
        ::setenv("PATH", original_path_.c_str(), 1);
    }

    std::string shell(const std::string& script) const {
        const auto result = run_process({"sh", "-ec", script}, {.directory = directory_.path()});
        EXPECT_EQ(result.status, 0) << result.errors;
        return result.output;
    }

    Storage::Id start(const std::string& assistant) {
        replace_file(settings_.copilot_bin, "#!/bin/sh\n" + assistant, 0755);
        return runner_->spawn_job(report_, "model", 0).value();
    }

    // Its child ignores SIGTERM. Returns once both are running.
    Storage::Id start_sleeping_assistant() {
        const auto id = start("sh -c 'trap \"\" TERM; echo $$ >../child; exec sleep 600' &\nwait");
        EXPECT_TRUE(test::eventually([&] { return child_is_running(); }));
        return id;
    }

    bool child_is_running() const {
        const auto pid = try_read_file(directory_ / "work/child");
        if (!pid || !pid->ends_with('\n')) return false;
        const auto stat = try_read_file(fmt::format("/proc/{}/stat", trim(*pid)));
        return stat && stat->find(") Z ") == std::string::npos;
    }

    BugJob finished(Storage::Id id) const {
        EXPECT_TRUE(test::eventually([&] { return storage_->get_bug_job(id)->finished_at; }, 90s));
        return *storage_->get_bug_job(id);
    }

    std::string report_status() const { return storage_->get_bug_report(report_.id)->status; }

    const std::string original_path_ = std::getenv("PATH");
    test::TempDir directory_;
    std::unique_ptr<Storage> storage_ = create_storage("sqlite://:memory:");
    AiBugSection settings_;
    BugReport report_;
    std::optional<FixRunner> runner_;
};

TEST_F(FixJobs, a_failed_report_can_be_retried_and_is_pushed) {
    EXPECT_EQ(finished(start("")).error, "agent produced no changes");
    EXPECT_EQ(report_status(), "failed");

    const BugJob job = finished(start(R"(printf '\377bad\r\nmodel=%s' "$2" >&2; echo fixed >fix)"));
    EXPECT_EQ(job.status, "success") << job.log;
    EXPECT_EQ(report_status(), "completed");
    for (const char* text : {"Title: It breaks\n", "\n\uFFFDbad\nmodel=model\n",
                             "(lint advisory — not blocking: ./dev exited", "published ai/bug-1\n",
                             ", published to dev ==="}) {
        EXPECT_THAT(job.log, HasSubstr(text));
    }
    EXPECT_EQ(shell("git -C origin.git log -1 --abbrev=8 --format='%h %s' ai/bug-1"),
              job.git_commit.value_or("") + " ai-fix: bug #1 — It breaks\n");
    EXPECT_EQ(shell("ls work"), "");
}

TEST_F(FixJobs, push_the_commit_that_the_assistant_made_outside_the_branch) {
    for (const std::string checkout : {"git checkout -b own", "git checkout --detach"}) {
        const BugJob job = finished(
            start(checkout + " && echo " + checkout + " >fix && git add fix && git commit -m fix"));
        EXPECT_EQ(job.status, "success") << job.log;
        EXPECT_EQ(shell("git -C origin.git show ai/bug-1:fix"), checkout + "\n");
        EXPECT_EQ(shell("git -C origin.git log -1 --abbrev=8 --format=%h ai/bug-1"),
                  job.git_commit.value_or("") + "\n");
    }
}

TEST_F(FixJobs, say_when_nothing_was_published) {
    shell("rm repo/build-and-publish-dev.sh");
    const BugJob job = finished(start("touch fix"));
    EXPECT_EQ(job.status, "success") << job.log;
    EXPECT_THAT(job.log, HasSubstr(", not published ==="));
}

TEST_F(FixJobs, push_nothing_after_a_failed_step) {
    const struct {
        const char* assistant;
        const char* error;
    } cases[] = {
        {"mkdir new; cd new; touch $(seq 26)", "change set too large (26 files > 25)"},
        {"touch fix; exit 3", "agent failed: "},
        {"touch break-test $(seq 24)", "./dev exited with exit status: 1"},
    };
    for (const auto& [assistant, error] : cases) {
        EXPECT_THAT(finished(start(assistant)).error.value_or(""), HasSubstr(error));
    }
    EXPECT_EQ(shell("git -C origin.git branch"), "* main\n");
}

TEST_F(FixJobs, cancel_ends_all_processes_and_keeps_edits_of_the_report) {
    const auto id = start_sleeping_assistant();
    storage_->change_bug_report(report_.id, [](BugReport& report) { report.admin_notes = "note"; });
    EXPECT_FALSE(runner_->cancel(id + 1));
    EXPECT_TRUE(runner_->cancel(id));

    EXPECT_FALSE(child_is_running());
    EXPECT_EQ(storage_->get_bug_job(id)->status, "cancelled");
    EXPECT_EQ(report_status(), "triaged");
    EXPECT_EQ(storage_->get_bug_report(report_.id)->admin_notes, "note");
    EXPECT_FALSE(runner_->cancel(id));
}

TEST_F(FixJobs, an_orderly_stop_ends_all_processes) {
    const auto id = start_sleeping_assistant();
    runner_.reset();
    EXPECT_FALSE(child_is_running());
    EXPECT_EQ(storage_->get_bug_job(id)->error, "interrupted by restart");
}

TEST_F(FixJobs, fail_at_the_deadline) {
    settings_.job_timeout_secs = 0;
    runner_.emplace(*storage_, settings_, 1s);
    const BugJob job = finished(start("sleep 600"));
    EXPECT_EQ(job.error, "timed out");
    EXPECT_THAT(job.log, testing::EndsWith("\n[error] job timed out\n"));
}

TEST_F(FixJobs, only_one_of_simultaneous_approvals_starts) {
    replace_file(settings_.copilot_bin, "#!/bin/sh\nsleep 600", 0755);
    std::atomic<int> started = 0;
    {
        std::vector<std::jthread> approvals;
        for (int i = 0; i < 8; ++i) {
            approvals.emplace_back([&] { started += runner_->spawn_job(report_, "m", 0) ? 1 : 0; });
        }
    }
    EXPECT_EQ(started, 1);
    EXPECT_EQ(storage_->list_bug_jobs({}, 10, 0).size(), 1u);
}

TEST_F(FixJobs, left_unfinished_by_a_crash_become_failed) {
    BugJob job;
    job.bug_report_id = report_.id;
    job.status = "success";
    const auto done = storage_->create_bug_job(job);
    job.status = "testing";
    const auto unfinished = storage_->create_bug_job(job);

    runner_->fail_interrupted_jobs();
    EXPECT_EQ(storage_->get_bug_job(done)->status, "success");
    EXPECT_EQ(storage_->get_bug_job(unfinished)->error, "interrupted by restart");
    EXPECT_EQ(report_status(), "failed");
}

}  // namespace
}  // namespace qv::aibug
