#include "model/bugs.h"

#include <algorithm>
#include <optional>
#include <span>

#include "base/text.h"
#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

constexpr std::size_t short_text_limit = 200;
constexpr std::size_t long_text_limit = 8000;
constexpr std::string_view severities[] = {"low", "normal", "high", "critical"};
constexpr std::string_view statuses[] = {"new",       "triaged", "approved", "in_progress",
                                         "completed", "failed",  "rejected"};

struct SubmitBugBody {
    std::string title;
    std::string description;
    std::string steps;
    std::string severity;
    std::optional<std::string> reporter_email;

    QV_RECORD(SubmitBugBody,
              QV_FIELD(title),
              QV_FIELD(description).defaulted(),
              QV_FIELD(steps).defaulted(),
              QV_FIELD(severity).defaulted(),
              QV_FIELD(reporter_email).defaulted());
};

struct UpdateBugBody {
    std::optional<std::string> title;
    std::optional<std::string> description;
    std::optional<std::string> steps;
    std::optional<std::string> severity;
    std::optional<std::string> status;
    std::optional<std::string> admin_notes;

    QV_RECORD(UpdateBugBody,
              QV_FIELD(title),
              QV_FIELD(description),
              QV_FIELD(steps),
              QV_FIELD(severity),
              QV_FIELD(status),
              QV_FIELD(admin_notes));
};

struct ApproveBody {
    std::optional<std::string> model;

    QV_RECORD(ApproveBody, QV_FIELD(model));
};

struct ListQuery {
    std::optional<std::string> status;

    QV_RECORD(ListQuery, QV_FIELD(status));
};

bool is_one_of(std::span<const std::string_view> words, std::string_view text) {
    return std::ranges::find(words, text) != words.end();
}

bool is_short_text(std::string_view text) {
    return !text.empty() && text.size() <= short_text_limit;
}

// Proxy headers are trusted only from a reverse proxy on this host.
std::string client_ip(const net::Request& request) {
    const std::string& peer = request.peer_address;
    if (!peer.starts_with("127.") && !peer.starts_with("::ffff:127.") && peer != "::1") return peer;

    const auto printable = [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); };
    for (const std::string_view name : {"x-forwarded-for", "x-real-ip"}) {
        std::string_view value = request.header(name);
        if (!std::ranges::all_of(value, printable)) continue;
        if (name == "x-forwarded-for") value = value.substr(0, value.find(','));
        if (!trim(value).empty()) return std::string(trim(value));
    }
    return "unknown";
}

Response submit_bug_report(const Call& call) {
    const auto body = call.body<SubmitBugBody>();
    BugReport report;
    report.title = trim(body.title);
    if (report.title.empty()) throw Failure(400, "Title is required");
    if (!is_short_text(report.title) || body.description.size() > long_text_limit ||
        body.steps.size() > long_text_limit) {
        throw Failure(400, "Input too long");
    }
    report.ip_address = client_ip(call.request);
    if (!call.app.bug_submissions.try_acquire(*report.ip_address)) {
        throw Failure(429, "Too many submissions. Please try again later.");
    }

    report.description = trim(body.description);
    report.steps = trim(body.steps);
    report.severity = is_one_of(severities, body.severity) ? body.severity : "normal";
    report.status = "new";
    if (body.reporter_email && is_short_text(trim(*body.reporter_email))) {
        report.reporter_email = trim(*body.reporter_email);
    }
    try {
        return json({{"id", call.storage().create_bug_report(report)}, {"status", "received"}},
                    201);
    } catch (const StorageError& error) {
        throw Failure(500, "Failed to save report: {}", error.what());
    }
}

Response list_bug_reports(const Call& call) {
    auto status = call.query<ListQuery>().status;
    const Paging page = read_paging(call, {.by_default = 100, .at_most = 500});
    if (status && !is_one_of(statuses, *status)) status.reset();
    const Json reports = value_or_empty(call, [&](Storage& storage) {
        return storage.list_bug_reports(status, page.limit, page.offset);
    });
    return json({{"reports", reports}});
}

Response get_bug_report(const Call& call) {
    const BugReport report = or_404(call.storage().get_bug_report(call.id()), "Not found");
    const Json jobs = value_or_empty(
        call, [&](Storage& storage) { return storage.list_bug_jobs(report.id, 50, 0); });
    return json({{"report", record::to_value(report)}, {"jobs", jobs}});
}

void validate(const UpdateBugBody& body) {
    const auto check_length = [](const std::optional<std::string>& text, const char* message) {
        if (text && text->size() > long_text_limit) throw Failure(400, message);
    };
    if (body.title && !is_short_text(trim(*body.title))) throw Failure(400, "Invalid title");
    check_length(body.description, "Description too long");
    check_length(body.steps, "Steps too long");
    if (body.severity && !is_one_of(severities, *body.severity)) {
        throw Failure(400, "Invalid severity");
    }
    if (body.status && !is_one_of(statuses, *body.status)) throw Failure(400, "Invalid status");
    check_length(body.admin_notes, "Notes too long");
}

Response update_bug_report(const Call& call) {
    const auto id = call.id();
    const auto body = call.body<UpdateBugBody>();
    or_404(call.storage().get_bug_report(id), "Not found");
    validate(body);

    const bool exists = call.storage().change_bug_report(id, [&](BugReport& report) {
        if (body.title) report.title = trim(*body.title);
        report.description = body.description.value_or(report.description);
        report.steps = body.steps.value_or(report.steps);
        report.severity = body.severity.value_or(report.severity);
        report.status = body.status.value_or(report.status);
        report.admin_notes = body.admin_notes.value_or(report.admin_notes);
    });
    if (!exists) throw Failure(404, "Not found");
    call.audit("bug_update", "Edited bug report #{}", id);
    return json({{"ok", true}});
}

Response delete_bug_report(const Call& call) {
    call.storage().delete_bug_report(call.id());
    // Not before, or an approval could start another job.
    call.app.fix_runner.cancel_job_of(call.id());
    call.audit("bug_delete", "Deleted bug report #{}", call.id());
    return json({{"ok", true}});
}

Response approve_bug_report(const Call& call) {
    const auto id = call.id();
    std::string model = call.body<ApproveBody>().model.value_or("");
    const QuorvaneConfig& config = call.app.config;
    if (!config.aibug.enabled) {
        throw Failure(503,
                      "AI bug-fix runner is disabled (set [aibug] enabled = true on the "
                      "master/build server)");
    }
    if (!config.master) throw Failure(503, "AI bug-fix runner is only available in master mode");
    const BugReport report = or_404(call.storage().get_bug_report(id), "Not found");
    if (trim(model).empty()) model = config.aibug.default_model;

    const auto job_id = call.app.fix_runner.spawn_job(report, model, call.claims.user_id);
    if (!job_id) {
        throw Failure(409, "Another AI fix job is already running. Try again when it finishes.");
    }
    call.audit("bug_approve", "Approved bug #{}; launched AI fix job #{} (model {})", id, *job_id,
               model);
    return json({{"job_id", *job_id}, {"status", "queued"}});
}

Response cancel_bug_job(const Call& call) {
    if (!call.app.fix_runner.cancel(call.id())) throw Failure(404, "No running job with that id");
    call.audit("bug_job_cancel", "Cancelled AI fix job #{}", call.id());
    return json({{"ok", true}});
}

Response list_bug_jobs(const Call& call) {
    const Paging page = read_paging(call, {.by_default = 50, .at_most = 200});
    const Json jobs = value_or_empty(call, [&](Storage& storage) {
        return storage.list_bug_jobs(std::nullopt, page.limit, page.offset);
    });
    return json({{"jobs", jobs}});
}

Response get_bug_job(const Call& call) {
    const BugJob job = or_404(call.storage().get_bug_job(call.id()), "Not found");
    return json({{"job", record::to_value(job)}});
}

Response list_models(const Call& call) {
    const AiBugSection& settings = call.app.config.aibug;
    std::vector<std::string> models = settings.fallback_models;
    if (!settings.default_model.empty() &&
        std::ranges::count(models, settings.default_model) == 0) {
        models.insert(models.begin(), settings.default_model);
    }
    return json({{"models", models}, {"default", settings.default_model}});
}

}  // namespace

RouteTable bug_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/bug-reports", Anyone, submit_bug_report, "Submit a bug report"},
        {"GET", "/bug-reports", AdminOnly, list_bug_reports, "List bug reports"},
        {"GET", "/bug-reports/:id", AdminOnly, get_bug_report, "A report with its fix jobs"},
        {"PUT", "/bug-reports/:id", AdminOnly, update_bug_report, "Edit a report"},
        {"DELETE", "/bug-reports/:id", AdminOnly, delete_bug_report,
         "Delete a report and its jobs"},
        {"POST", "/bug-reports/:id/approve", AdminOnly, approve_bug_report, "Start a fix job"},
        {"GET", "/bug-jobs", AdminOnly, list_bug_jobs, "List fix jobs"},
        {"GET", "/bug-jobs/:id", AdminOnly, get_bug_job, "A fix job with its log"},
        {"POST", "/bug-jobs/:id/cancel", AdminOnly, cancel_bug_job, "Cancel the running fix job"},
        {"GET", "/ai/models", AdminOnly, list_models, "The models that a fix job may use"},
    };
    return routes;
}

}  // namespace qv::web
