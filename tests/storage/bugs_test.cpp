#include <gmock/gmock.h>

#include "every_store.h"
#include "model/bugs.h"

namespace qv {

using namespace std::chrono_literals;
using testing::SizeIs;

TEST_P(EveryStore, stores_bug_reports) {
    BugReport report;
    report.title = "Crash";
    report.severity = "high";
    report.status = "new";
    report.ip_address = "10.0.0.1";
    report.id = store->create_bug_report(report);
    report.status = "triaged";
    report.ip_address = "10.9.9.9";
    store->update_bug_report(report);
    report.title = "Newer";
    store->create_bug_report(report);

    EXPECT_EQ(found(store->get_bug_report(report.id)).ip_address, "10.0.0.1");
    EXPECT_EQ(store->list_bug_reports({}, 1, 0).at(0).title, "Newer");
    EXPECT_EQ(store->list_bug_reports("triaged", 9, 1).at(0).title, "Crash");
    EXPECT_THAT(store->list_bug_reports("new", 9, 0), SizeIs(0));
    EXPECT_EQ(store->count_recent_bug_reports_by_ip("10.0.0.1", now() - 1h), 1);
    EXPECT_EQ(store->count_recent_bug_reports_by_ip("10.0.0.1", now() + 1h), 0);
}

TEST_P(EveryStore, only_appends_to_a_job_log) {
    BugReport report;
    report.title = "Crash";
    BugJob job;
    job.bug_report_id = store->create_bug_report(report);
    job.status = "queued";
    job.log = "a";
    job.id = store->create_bug_job(job);
    const std::string long_text(100'000, 'x');
    store->append_bug_job_log(job.id, long_text);
    job.status = "running";
    job.started_at = from_unix_seconds(1'750'000'000);
    store->update_bug_job(job);
    store->change_bug_job(job.id, [](BugJob& job) { job.branch_name = "fix"; });
    store->set_bug_job_status(job.id, "testing", {});
    EXPECT_FALSE(found(store->get_bug_job(job.id)).finished_at);
    store->set_bug_job_status(job.id, "failed", "no luck");

    const BugJob stored = store->list_bug_jobs(job.bug_report_id, 9, 0).at(0);
    EXPECT_EQ(stored.log, "a" + long_text);
    EXPECT_EQ(stored.branch_name, "fix");
    EXPECT_EQ(stored.status, "failed");
    EXPECT_EQ(stored.error, "no luck");
    EXPECT_EQ(stored.started_at, job.started_at);
    EXPECT_TRUE(stored.finished_at);

    store->delete_bug_report(job.bug_report_id);
    EXPECT_FALSE(store->get_bug_job(job.id));
    EXPECT_THROW(store->create_bug_job(job), StorageError);
}

}  // namespace qv
