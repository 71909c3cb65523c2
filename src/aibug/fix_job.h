#pragma once

#include <filesystem>
#include <string>

#include "aibug/job_commands.h"
#include "config/config.h"
#include "model/bugs.h"

namespace qv::aibug {

// The steps of one job: prepare a git work tree, let the coding assistant edit it, check the size
// of the change, run the gates, push the branch and publish the build.
class FixJob {
public:
    // The arguments must outlive the object.
    FixJob(Storage& storage, const AiBugSection& settings, const BugJob& job,
           const BugReport& report, const JobCommands& commands);

    // Throws Error with the job's error text, or JobAborted. The work tree then stays for
    // inspection until the report's next job.
    void run() const;

private:
    void prepare_work_tree() const;
    void remove_stale_work_trees() const;
    void run_assistant() const;
    void check_change_set() const;
    void run_gates() const;
    std::string commit_and_push() const;
    bool publish() const;  // false when the repository has no script for it

    void run_ignoring_failure(const JobCommands::Command& command,
                              const std::filesystem::path& directory) const;
    std::string capture_or_empty(const JobCommands::Command& command) const;
    void update_row(const std::function<void(BugJob&)>& change) const;

    Storage& storage_;
    const AiBugSection& settings_;
    const BugJob& job_;
    const BugReport& report_;
    const JobCommands& commands_;
    const std::filesystem::path repository_;
    const std::filesystem::path work_dir_;
    const std::filesystem::path work_tree_;
};

}  // namespace qv::aibug
