#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "record/table.h"

namespace qv {

struct BugReport {
    std::int64_t id = 0;
    std::string title;
    std::string description;
    std::string steps;
    std::string severity;
    std::optional<std::string> reporter_email;
    std::string status;
    std::optional<std::string> ip_address;
    std::string admin_notes;
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "BugReport", field("id", &BugReport::id), field("title", &BugReport::title),
            field("description", &BugReport::description), field("steps", &BugReport::steps),
            field("severity", &BugReport::severity),
            field("reporter_email", &BugReport::reporter_email),
            field("status", &BugReport::status), field("ip_address", &BugReport::ip_address),
            field("admin_notes", &BugReport::admin_notes),
            field("created_at", &BugReport::created_at),
            field("updated_at", &BugReport::updated_at));
    }
};

// One attempt of the fix runner on a report.
struct BugJob {
    std::int64_t id = 0;
    std::int64_t bug_report_id = 0;
    std::string model;
    std::string status;
    std::string branch_name;
    std::optional<std::string> git_commit;
    std::string log;
    std::optional<std::string> error;
    std::optional<std::int64_t> created_by;
    std::optional<Time> started_at;
    std::optional<Time> finished_at;
    Time created_at = now();
    Time updated_at = now();

    static constexpr auto table() {
        using record::field;
        return record::table(
            "BugJob", field("id", &BugJob::id), field("bug_report_id", &BugJob::bug_report_id),
            field("model", &BugJob::model), field("status", &BugJob::status),
            field("branch_name", &BugJob::branch_name), field("git_commit", &BugJob::git_commit),
            field("log", &BugJob::log), field("error", &BugJob::error),
            field("created_by", &BugJob::created_by), field("started_at", &BugJob::started_at),
            field("finished_at", &BugJob::finished_at), field("created_at", &BugJob::created_at),
            field("updated_at", &BugJob::updated_at));
    }
};

}  // namespace qv
