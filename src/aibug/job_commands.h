#pragma once

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "storage/storage.h"

namespace qv::aibug {

// Thrown when a job is stopped or passes its deadline. It is not an Error, so the steps that
// ignore a failed command do not swallow it.
struct JobAborted {};

// Runs the child processes of one job and writes its log. On a stop request or at the deadline the
// running command's process group is ended and JobAborted is thrown.
class JobCommands {
public:
    using Command = std::vector<std::string>;

    JobCommands(Storage& storage, Storage::Id job_id, std::chrono::nanoseconds timeout,
                std::stop_token stop);

    // Appends to the job's log. A store error is logged and does not stop the job.
    void append(std::string_view text) const;

    // Appends the command line and the command's output as it arrives. Throws Error unless the
    // command exits with 0.
    void run_streamed(const Command& command, const std::filesystem::path& directory) const;

    // Returns the standard output and logs nothing. Throws Error unless the command exits with 0.
    std::string run_capture(const Command& command, const std::filesystem::path& directory) const;

private:
    ProcessResult run(const Command& command, ProcessOptions options) const;

    Storage& storage_;
    Storage::Id job_id_;
    std::chrono::steady_clock::time_point deadline_;
    std::stop_token stop_;
};

}  // namespace qv::aibug
