#include "aibug/fix_runner.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "aibug/fix_job.h"
#include "base/critical_section.h"
#include "base/log.h"
#include "base/thread.h"

namespace qv::aibug {

struct FixRunner::Outcome {
    std::string_view job_status;
    std::string_view report_status;
    std::optional<std::string> error = {};

    static Outcome failed(std::string error) { return {"failed", "failed", std::move(error)}; }
    static Outcome interrupted() { return failed("interrupted by restart"); }
};

FixRunner::FixRunner(Storage& storage, AiBugSection settings,
                     std::chrono::nanoseconds shortest_timeout)
    : storage_(storage),
      settings_(std::move(settings)),
      timeout_(std::max(saturating_seconds(settings_.job_timeout_secs), shortest_timeout)) {}

void FixRunner::fail_interrupted_jobs() {
    try {
        for (const BugJob& job : storage_.list_unfinished_bug_jobs()) {
            store_outcome(job, Outcome::interrupted());
        }
    } catch (const StorageError& error) {
        log::warn("Failed to list unfinished fix jobs", {{"error", error.what()}});
    }
}

std::optional<Storage::Id> FixRunner::spawn_job(const BugReport& report, std::string model,
                                                Storage::Id created_by) {
    {
        // A caller that has seen the previous job's final status must not be refused.
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return state_ != State::Finishing; });
        if (state_ != State::Idle) return std::nullopt;
        state_ = State::Starting;
    }
    try {
        BugJob job;
        job.bug_report_id = report.id;
        job.model = std::move(model);
        job.status = "queued";
        job.branch_name = fmt::format("ai/bug-{}", report.id);
        job.created_by = created_by;
        job.id = storage_.create_bug_job(job);
        mark_report_status(report.id, "approved");

        const std::lock_guard lock(mutex_);
        thread_ = start_thread("fix-job", [this, job, report](const std::stop_token& stop) {
            run_job(job, report, stop);
        });
        job_id_ = job.id;
        report_id_ = report.id;
        state_ = State::Running;
        changed_.notify_all();
        return job.id;
    } catch (...) {
        exchange_state(State::Idle);
        throw;
    }
}

bool FixRunner::cancel(Storage::Id job_id) {
    return cancel_if([&] { return job_id_ == job_id; });
}

void FixRunner::cancel_job_of(Storage::Id report_id) {
    cancel_if([&] { return report_id_ == report_id; });
}

bool FixRunner::cancel_if(const std::function<bool()>& is_job) {
    std::unique_lock lock(mutex_);
    // A job is stored, and so can be named here, before it runs.
    changed_.wait(lock, [&] { return state_ != State::Starting; });
    if (state_ != State::Running || !is_job()) return false;
    state_ = State::Cancelling;
    thread_.request_stop();
    changed_.wait(lock, [&] { return state_ == State::Idle || !is_job(); });
    return true;
}

void FixRunner::run_job(const BugJob& job, const BugReport& report, const std::stop_token& stop) {
    const CriticalSection critical;
    const JobCommands commands(storage_, job.id, timeout_, stop);
    Outcome outcome = {"success", "completed"};
    try {
        mark_report_status(report.id, "in_progress");
        FixJob(storage_, settings_, job, report, commands).run();
    } catch (const JobAborted&) {
        outcome = stop.stop_requested() ? Outcome::interrupted() : Outcome::failed("timed out");
        if (!stop.stop_requested()) commands.append("\n[error] job timed out\n");
    } catch (const std::exception& error) {
        outcome = Outcome::failed(error.what());
        commands.append(fmt::format("\n[error] {}\n", error.what()));
    }

    if (exchange_state(State::Finishing) == State::Cancelling) {
        outcome = {"cancelled", "triaged", "Cancelled by admin"};
    }
    store_outcome(job, outcome);
    exchange_state(State::Idle);
}

void FixRunner::store_outcome(const BugJob& job, const Outcome& outcome) {
    mark_report_status(job.bug_report_id, outcome.report_status);
    try {
        storage_.set_bug_job_status(job.id, outcome.job_status, outcome.error);
    } catch (const StorageError& error) {
        log::warn("Failed to store the fix job's status",
                  {{"job", job.id}, {"error", error.what()}});
    }
}

void FixRunner::mark_report_status(Storage::Id report_id, std::string_view status) {
    try {
        storage_.change_bug_report(report_id, [&](BugReport& report) { report.status = status; });
    } catch (const StorageError& error) {
        log::warn("Failed to store the bug report's status",
                  {{"report", report_id}, {"error", error.what()}});
    }
}

FixRunner::State FixRunner::exchange_state(State next) {
    const std::lock_guard lock(mutex_);
    changed_.notify_all();
    return std::exchange(state_, next);
}

}  // namespace qv::aibug
