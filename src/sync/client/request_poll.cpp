#include "sync/client/request_poll.h"

#include "base/log.h"
#include "record/json.h"
#include "sync/handlers/dispatch.h"

namespace qv::sync {
namespace {

constexpr std::size_t master_body_limit = 2 * 1024 * 1024;

std::vector<PendingRequestItem> fetch_requests(MasterLink& link, const Connection& connection,
                                               const std::stop_token& stop) {
    try {
        const auto response = link.get(fmt::format("requests/{}", connection.server_id), stop);
        if (!response.ok()) throw Error("status {}", response.status_text());
        return record::from_json<PendingRequestsResponse>(response.body).requests;
    } catch (const net::HttpError& error) {
        log::debug("Failed to poll for requests", {{"error", error.what()}});
        link.set_lost(connection);
    } catch (const Error& error) {
        log::warn("Unreadable answer to the request poll", {{"error", error.what()}});
    }
    return {};
}

std::string submission_body(ClientResponseSubmission submission) {
    std::string body = record::to_json(submission);
    if (body.size() <= master_body_limit) return body;
    submission.response = response::Error{fmt::format(
        "The answer is too large to send ({} bytes, limit {})", body.size(), master_body_limit)};
    return record::to_json(submission);
}

}  // namespace

void poll_requests(MasterLink& link, const Connection& connection, HandlerContext& context) {
    for (const PendingRequestItem& item : fetch_requests(link, connection, context.stop)) {
        if (context.stop.stop_requested()) return;
        ClientResponse answer = dispatch(item.request, context);
        const bool completes_install = std::holds_alternative<response::InstallComplete>(answer);
        const std::string body = submission_body({item.request_id, std::move(answer)});
        try {
            const auto response = link.post("responses", body, context.stop);
            if (!response.ok()) throw Error("status {}", response.status_text());
            if (completes_install) context.install_job.set_delivered();
        } catch (const Error& error) {
            log::warn("Failed to send request response to master", {{"error", error.what()}});
        }
    }
}

}  // namespace qv::sync
