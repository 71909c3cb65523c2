#include "aibug/job_commands.h"

#include <utility>

#include "base/error_prefix.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"

namespace qv::aibug {
namespace {

// Output without a line feed is logged once this much has accumulated.
constexpr std::size_t longest_line = 64 * 1024;

}  // namespace

JobCommands::JobCommands(Storage& storage, Storage::Id job_id, std::chrono::nanoseconds timeout,
                         std::stop_token stop)
    : storage_(storage),
      job_id_(job_id),
      deadline_(deadline_after(timeout)),
      stop_(std::move(stop)) {}

void JobCommands::append(std::string_view text) const {
    try {
        storage_.append_bug_job_log(job_id_, repair_utf8(text));
    } catch (const StorageError& error) {
        log::warn("Failed to append to the fix job's log",
                  {{"job", job_id_}, {"error", error.what()}});
    }
}

void JobCommands::run_streamed(const Command& command,
                               const std::filesystem::path& directory) const {
    append(fmt::format("$ {}\n", join(command, " ")));

    std::string pending;
    const auto flush = [&](std::size_t length) {
        if (length == 0) return;
        std::string text = replace_all(pending.substr(0, length), "\r\n", "\n");
        if (!text.ends_with('\n')) text += '\n';
        append(text);
        pending.erase(0, length);
    };
    const auto on_output = [&](std::string_view chunk) {
        pending += chunk;
        flush(pending.rfind('\n') + 1);
        if (pending.size() > longest_line) flush(pending.size());
    };
    const ProcessResult result = run(
        command,
        {.directory = directory, .output_limit = 0, .on_output = on_output, .merge_errors = true});
    flush(pending.size());
    if (result.status != 0)
        throw Error("{} exited with exit status: {}", command[0], result.status);
}

std::string JobCommands::run_capture(const Command& command,
                                     const std::filesystem::path& directory) const {
    const ProcessResult result = run(command, {.directory = directory});
    if (result.status != 0) {
        throw Error("{} exited with exit status: {}: {}", command[0], result.status,
                    repair_utf8(result.errors));
    }
    return repair_utf8(result.output);
}

ProcessResult JobCommands::run(const Command& command, ProcessOptions options) const {
    const auto left = deadline_ - std::chrono::steady_clock::now();
    if (stop_.stop_requested() || left <= left.zero()) throw JobAborted{};
    options.timeout = std::chrono::floor<std::chrono::milliseconds>(left);
    options.stop = stop_;
    options.termination_grace = std::chrono::seconds(5);

    ProcessResult result = with_error_prefix(
        "spawn " + command[0], [&] { return run_process(command, std::move(options)); });
    if (result.timed_out) throw JobAborted{};
    return result;
}

}  // namespace qv::aibug
