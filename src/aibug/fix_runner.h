#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "config/config.h"
#include "storage/storage.h"

namespace qv::aibug {

// Runs at most one fix job at a time, on a thread of its own. Thread-safe. Destruction ends the
// running job's processes and marks the job as failed.
class FixRunner {
public:
    // `job_timeout_secs` is raised to `shortest_timeout`. The store must outlive the runner.
    FixRunner(Storage& storage, AiBugSection settings,
              std::chrono::nanoseconds shortest_timeout = std::chrono::seconds(60));

    // Marks the jobs that an earlier process left unfinished, and their reports, as failed. Call it
    // before the first job. Store errors are logged.
    void fail_interrupted_jobs();

    // Stores a queued job for the report and starts it. Returns its id, or nullopt while another
    // job is running. Throws StorageError.
    std::optional<Storage::Id> spawn_job(const BugReport& report, std::string model,
                                         Storage::Id created_by);

    // Ends the job's processes and waits until it is stored as cancelled. False when that job is
    // not running, or is being cancelled already.
    bool cancel(Storage::Id job_id);
    // The same for the job of that report, if one is running.
    void cancel_job_of(Storage::Id report_id);

private:
    enum class State { Idle, Starting, Running, Cancelling, Finishing };
    struct Outcome;

    bool cancel_if(const std::function<bool()>& is_job);
    void run_job(const BugJob& job, const BugReport& report, const std::stop_token& stop);
    void store_outcome(const BugJob& job, const Outcome& outcome);
    void mark_report_status(Storage::Id report_id, std::string_view status);
    State exchange_state(State next);

    Storage& storage_;
    const AiBugSection settings_;
    const std::chrono::nanoseconds timeout_;

    std::mutex mutex_;
    std::condition_variable changed_;
    State state_ = State::Idle;
    Storage::Id job_id_ = 0;
    Storage::Id report_id_ = 0;
    std::jthread thread_;  // last, so that it is joined before the other members are destroyed
};

}  // namespace qv::aibug
