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

    QV_RECORD(BugReport,
              QV_FIELD(id),
              QV_FIELD(title),
              QV_FIELD(description),
              QV_FIELD(steps),
              QV_FIELD(severity),
              QV_FIELD(reporter_email),
              QV_FIELD(status),
              QV_FIELD(ip_address),
              QV_FIELD(admin_notes),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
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

    QV_RECORD(BugJob,
              QV_FIELD(id),
              QV_FIELD(bug_report_id),
              QV_FIELD(model),
              QV_FIELD(status),
              QV_FIELD(branch_name),
              QV_FIELD(git_commit),
              QV_FIELD(log),
              QV_FIELD(error),
              QV_FIELD(created_by),
              QV_FIELD(started_at),
              QV_FIELD(finished_at),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
};

}  // namespace qv
