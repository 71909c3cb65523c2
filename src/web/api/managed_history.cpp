#include <optional>

#include "model/accounts.h"
#include "model/chat.h"
#include "model/penalty.h"
#include "web/paging.h"
#include "web/route.h"

namespace qv::web {
namespace {

constexpr PageSize history_page_size{.by_default = 50, .at_most = 500};

struct BeforeIdQuery {
    std::optional<std::int64_t> before_id;

    QV_RECORD(BeforeIdQuery,
              QV_FIELD(before_id));
};

// Every route checks all parameters, including those it does not use.
struct HistoryRequest {
    explicit HistoryRequest(const Call& call)
        : server_id(call.id()),
          page(read_paging(call, history_page_size)),
          before_id(call.query<BeforeIdQuery>().before_id) {}

    Storage::Id server_id;
    Paging page;
    std::optional<std::int64_t> before_id;
};

Response server_penalties_history(const Call& call) {
    const HistoryRequest request(call);
    const auto bans = call.storage().get_penalties_by_server(request.server_id, request.page.limit);
    return json({{"penalties", record::to_value(bans)}});
}

Response server_chat_history(const Call& call) {
    const HistoryRequest request(call);
    const auto messages = call.storage().get_chat_messages_by_server(
        request.server_id, request.page.limit, request.before_id);
    return json({{"messages", record::to_value(messages)}});
}

Response server_audit_log(const Call& call) {
    const HistoryRequest request(call);
    const auto entries = call.storage().get_audit_log_by_server(
        request.server_id, request.page.limit, request.page.offset);
    return json({{"entries", record::to_value(entries)}});
}

}  // namespace

RouteTable managed_history_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/servers/:id/penalties", AuthUser, server_penalties_history,
         "The bans that the master stores for a server"},
        {"GET", "/servers/:id/chat", AuthUser, server_chat_history, "A server's chat history"},
        {"GET", "/servers/:id/audit-log", AdminOnly, server_audit_log, "A server's audit entries"},
    };
    return routes;
}

}  // namespace qv::web
