#include "aibug/fix_job.h"

#include <algorithm>
#include <set>

#include "base/error_prefix.h"
#include "base/log.h"
#include "base/text.h"

namespace qv::aibug {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t change_set_limit = 25;
constexpr std::size_t listed_files_limit = 60;

// Commands run in other directories, so they need absolute paths.
fs::path absolute_directory(const std::string& configured) {
    return (fs::current_path() / configured / "").lexically_normal().parent_path();
}

std::string prompt(const BugReport& report) {
    const auto or_none = [](const std::string& text) { return text.empty() ? "(none)" : text; };
    return fmt::format(
        "You are fixing an issue in Quorvane. The backend is C++20, built with CMake; the UI is "
        "React with TypeScript and lives under ui/. Make the smallest correct change that resolves "
        "the report below, and follow the existing conventions. Touch as few files as possible, "
        "ideally only those that the report concerns. Do not run repository-wide formatters "
        "(./dev format, clang-format, npm run format); format the lines you edit by hand. Do not "
        "refactor or reformat unrelated code. Keep the change small and easy to review. "
        "./dev build --release and npm run build (in ui) must still succeed, and ./dev test must "
        "pass.\n\n"
        "# Bug report #{}\nTitle: {}\nSeverity: {}\n\n## Description\n{}\n\n"
        "## Steps to reproduce\n{}\n",
        report.id, report.title, report.severity, or_none(report.description),
        or_none(report.steps));
}

std::set<std::string> changed_files(std::string_view diff, std::string_view status) {
    std::set<std::string> files;
    for (const std::string_view line : lines(diff)) files.emplace(trim(line));
    for (const std::string_view line : lines(status)) {
        if (line.size() > 3) files.emplace(trim(line.substr(3)));  // after the status columns
    }
    files.erase("");
    return files;
}

}  // namespace

FixJob::FixJob(Storage& storage, const AiBugSection& settings, const BugJob& job,
               const BugReport& report, const JobCommands& commands)
    : storage_(storage),
      settings_(settings),
      job_(job),
      report_(report),
      commands_(commands),
      repository_(absolute_directory(settings.repo_dir)),
      work_dir_(absolute_directory(settings.work_dir)),
      work_tree_(work_dir_ / fmt::format("job-{}", job.id)) {}

void FixJob::run() const {
    update_row([](BugJob& row) {
        row.status = "running";
        row.started_at = now();
    });
    commands_.append(
        fmt::format("=== AI fix job #{} for bug #{} ===\nmodel: {}\nbranch: {}\nworktree: {}\n\n",
                    job_.id, report_.id, job_.model, job_.branch_name, work_tree_.string()));
    prepare_work_tree();
    run_assistant();
    check_change_set();

    update_row([](BugJob& row) { row.status = "testing"; });
    run_gates();
    const std::string commit = commit_and_push();

    update_row([&](BugJob& row) {
        row.status = "deploying";
        row.git_commit = commit;
    });
    const bool is_published = publish();
    run_ignoring_failure({"git", "worktree", "remove", "--force", work_tree_}, repository_);
    commands_.append(fmt::format("\n=== done: pushed {} @ {}, {} ===\n", job_.branch_name, commit,
                                 is_published ? "published to dev" : "not published"));
}

void FixJob::prepare_work_tree() const {
    std::error_code error;
    fs::create_directories(work_dir_, error);
    if (error) {
        throw Error("create work_dir {}: {}", settings_.work_dir, system_error_text(error.value()));
    }
    commands_.append("--- preparing git worktree ---\n");
    commands_.run_streamed({"git", "fetch", "origin"}, repository_);
    remove_stale_work_trees();
    commands_.run_streamed(
        {"git", "worktree", "add", "-B", job_.branch_name, work_tree_, "origin/main"}, repository_);
    run_ignoring_failure({"git", "config", "user.name", "Quorvane Fix Runner"}, work_tree_);
    run_ignoring_failure({"git", "config", "user.email", "no-reply@quorvane.invalid"}, work_tree_);
}

// Git refuses to check a branch out twice, and a failed job leaves its work tree behind.
void FixJob::remove_stale_work_trees() const {
    const auto remove = [&](const fs::path& path) {
        run_ignoring_failure({"git", "worktree", "remove", "--force", path}, repository_);
    };
    if (fs::exists(work_tree_)) remove(work_tree_);

    constexpr std::string_view path_prefix = "worktree ";
    const std::string own_trees = fs::canonical(work_dir_) / "";
    const std::string listing =
        commands_.run_capture({"git", "worktree", "list", "--porcelain"}, repository_);
    std::string_view path;
    for (const std::string_view line : lines(listing)) {
        if (line.starts_with(path_prefix)) path = line.substr(path_prefix.size());
        if (line == "branch refs/heads/" + job_.branch_name && path.starts_with(own_trees)) {
            remove(path);
        }
    }
}

void FixJob::run_assistant() const {
    commands_.append("\n--- running Copilot agent ---\n");
    with_error_prefix("agent failed", [&] {
        commands_.run_streamed(
            {settings_.copilot_bin, "--model", job_.model, "--allow-all-tools", "--allow-all-paths",
             "--deny-tool=shell(git push)", "--no-color", "-p", prompt(report_)},
            work_tree_);
    });
}

void FixJob::check_change_set() const {
    const std::string status = commands_.run_capture(
        {"git", "status", "--porcelain", "--untracked-files=all"}, work_tree_);
    const std::string ahead = capture_or_empty({"git", "rev-list", "--count", "origin/main..HEAD"});
    if (parse_number<std::uint32_t>(trim(ahead)).value_or(0) == 0 && trim(status).empty()) {
        throw Error("agent produced no changes");
    }

    const std::set<std::string> files = changed_files(
        capture_or_empty({"git", "diff", "--name-only", "origin/main", "HEAD"}), status);
    if (files.size() <= change_set_limit) return;
    std::vector<std::string> listed(files.begin(), files.end());
    listed.resize(std::min(listed.size(), listed_files_limit));
    commands_.append(fmt::format(
        "\n[abort] change set too large: {} files (limit {}). Likely a whole-repo reformat or an "
        "over-broad edit. Refusing to push.\nFiles:\n{}\n",
        files.size(), change_set_limit, join(listed, "\n")));
    throw Error("change set too large ({} files > {}) — refusing to push", files.size(),
                change_set_limit);
}

void FixJob::run_gates() const {
    commands_.append("\n--- gates: ui build ---\n");
    commands_.run_streamed({"npm", "ci", "--loglevel=error"}, work_tree_ / "ui");
    commands_.run_streamed({"npm", "run", "build"}, work_tree_ / "ui");

    const auto gate = [&](const JobCommands::Command& command, std::string_view note = "") {
        commands_.append(fmt::format("\n--- gates: {}{} ---\n", join(command, " "), note));
        commands_.run_streamed(command, work_tree_);
    };
    try {
        gate({"./dev", "lint"}, " (advisory)");
    } catch (const Error& error) {
        commands_.append(fmt::format("(lint advisory — not blocking: {})\n", error.what()));
    }
    gate({"./dev", "test"});
    gate({"./dev", "build", "--release"});
}

// Returns the short id of the pushed commit.
std::string FixJob::commit_and_push() const {
    commands_.append("\n--- commit & push ---\n");
    commands_.run_streamed({"git", "add", "-A"}, work_tree_);
    const std::string staged =
        commands_.run_capture({"git", "diff", "--cached", "--name-only"}, work_tree_);
    if (trim(staged).empty()) {
        commands_.append("(nothing left to stage — using the agent's own commit)\n");
    } else {
        const std::string message = fmt::format("ai-fix: bug #{} — {}", report_.id, report_.title);
        commands_.run_streamed({"git", "commit", "-m", message}, work_tree_);
    }
    const std::string head =
        commands_.run_capture({"git", "rev-parse", "--short=8", "HEAD"}, work_tree_);
    // The assistant may have left the branch.
    commands_.run_streamed(
        {"git", "push", "-u", "origin", "HEAD:refs/heads/" + job_.branch_name, "--force"},
        work_tree_);
    return std::string(trim(head));
}

bool FixJob::publish() const {
    commands_.append("\n--- publishing to dev channel ---\n");
    const fs::path script = repository_ / "build-and-publish-dev.sh";
    if (std::error_code error; !fs::exists(script, error)) {
        commands_.append(
            "[warn] build-and-publish-dev.sh not found — skipping publish. Branch pushed; promote "
            "manually.\n");
        return false;
    }
    commands_.run_streamed({"bash", script, "--dir", work_tree_, "--branch", job_.branch_name},
                           work_tree_);
    return true;
}

void FixJob::run_ignoring_failure(const JobCommands::Command& command,
                                  const fs::path& directory) const {
    try {
        commands_.run_streamed(command, directory);
    } catch (const Error& error) {
        log::debug("Optional fix job step failed", {{"job", job_.id}, {"error", error.what()}});
    }
}

std::string FixJob::capture_or_empty(const JobCommands::Command& command) const {
    try {
        return commands_.run_capture(command, work_tree_);
    } catch (const Error& error) {
        log::debug("Optional fix job step failed", {{"job", job_.id}, {"error", error.what()}});
        return {};
    }
}

void FixJob::update_row(const std::function<void(BugJob&)>& change) const {
    try {
        storage_.change_bug_job(job_.id, change);
    } catch (const StorageError& error) {
        log::warn("Failed to update the fix job", {{"job", job_.id}, {"error", error.what()}});
    }
}

}  // namespace qv::aibug
