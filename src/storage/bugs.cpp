#include <algorithm>
#include <array>

#include "model/bugs.h"
#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

Storage::Id Storage::create_bug_report(const BugReport& report) {
    return save_record(database_, "bug_reports", 0,
                       columns_of(report, {"id", "created_at", "updated_at"}));
}

std::optional<BugReport> Storage::get_bug_report(Id id) {
    return database_.one<BugReport>(select<BugReport>("WHERE id = ?"), id);
}

std::vector<BugReport> Storage::list_bug_reports(std::optional<std::string_view> status,
                                                 std::uint32_t limit, std::uint32_t offset) {
    if (!status) {
        return database_.all<BugReport>(
            select<BugReport>("ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"), limit, offset);
    }
    return database_.all<BugReport>(
        select<BugReport>("WHERE status = ? ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"),
        *status, limit, offset);
}

namespace {

sql::Columns report_columns(const BugReport& report) {
    return columns_of(report, {"id", "ip_address", "created_at", "updated_at"});
}

}  // namespace

bool Storage::change_bug_report(Id id, const std::function<void(BugReport&)>& change) {
    return change_record<BugReport>(database_, id, change, report_columns);
}

void Storage::update_bug_report(const BugReport& report) {
    sql::Columns columns = report_columns(report);
    columns.push_back({"updated_at", now()});
    database_.update("bug_reports", columns, report.id);
}

void Storage::delete_bug_report(Id id) {
    database_.execute("DELETE FROM bug_reports WHERE id = ?", id);
}

std::int64_t Storage::count_recent_bug_reports_by_ip(std::string_view ip, Time since) {
    return database_
        .one<std::int64_t>(
            "SELECT COUNT(*) FROM bug_reports WHERE ip_address = ? AND created_at >= ?", ip, since)
        .value_or(0);
}

Storage::Id Storage::create_bug_job(const BugJob& job) {
    return save_record(
        database_, "bug_jobs", 0,
        columns_of(job, {"id", "started_at", "finished_at", "created_at", "updated_at"}));
}

std::optional<BugJob> Storage::get_bug_job(Id id) {
    return database_.one<BugJob>(select<BugJob>("WHERE id = ?"), id);
}

std::vector<BugJob> Storage::list_bug_jobs(std::optional<Id> bug_report_id, std::uint32_t limit,
                                           std::uint32_t offset) {
    if (!bug_report_id) {
        return database_.all<BugJob>(
            select<BugJob>("ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"), limit, offset);
    }
    return database_.all<BugJob>(
        select<BugJob>(
            "WHERE bug_report_id = ? ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"),
        *bug_report_id, limit, offset);
}

std::vector<BugJob> Storage::list_unfinished_bug_jobs() {
    return database_.all<BugJob>(
        select<BugJob>("WHERE status NOT IN ('success', 'failed', 'cancelled') ORDER BY id"));
}

namespace {

// What may change in a job; its log only grows, by append_bug_job_log().
sql::Columns job_columns(const BugJob& job) {
    return columns_of(job,
                      {"id", "bug_report_id", "log", "created_by", "created_at", "updated_at"});
}

}  // namespace

void Storage::update_bug_job(const BugJob& job) {
    sql::Columns columns = job_columns(job);
    columns.push_back({"updated_at", now()});
    database_.update("bug_jobs", columns, job.id);
}

bool Storage::change_bug_job(Id id, const std::function<void(BugJob&)>& change) {
    return change_record<BugJob>(database_, id, change, job_columns);
}

void Storage::append_bug_job_log(Id id, std::string_view text) {
    database_.execute("UPDATE bug_jobs SET log = log || ?, updated_at = ? WHERE id = ?", text,
                      now(), id);
}

void Storage::set_bug_job_status(Id id, std::string_view status,
                                 std::optional<std::string_view> error) {
    constexpr std::array<std::string_view, 3> final_statuses{"success", "failed", "cancelled"};
    const Time at = now();
    const auto finished = std::ranges::find(final_statuses, status) == final_statuses.end()
                              ? std::nullopt
                              : std::optional(at);
    database_.update("bug_jobs",
                     {{"status", status},
                      {"error", error},
                      {"finished_at", finished, sql::Existing::Replace, "COALESCE(?, finished_at)"},
                      {"updated_at", at}},
                     id);
}

}  // namespace qv
