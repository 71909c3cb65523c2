#include "model/chat.h"

#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct ChatQuery {
    std::optional<std::int64_t> before_id;
    std::optional<std::string> query;
    std::optional<std::int64_t> client_id;

    QV_RECORD(ChatQuery,
              QV_FIELD(before_id),
              QV_FIELD(query),
              QV_FIELD(client_id));
};

Response list_chat(const Call& call) {
    const auto limit = read_limit(call, {.by_default = 50, .at_most = 200});
    auto filter = call.query<ChatQuery>();
    if (filter.query == "") filter.query.reset();

    const Json messages = value_or_empty(call, [&](Storage& store) {
        return store.search_chat_messages(filter.query, filter.client_id, limit, filter.before_id);
    });
    return json({{"messages", messages}});
}

Response list_votes(const Call& call) {
    const auto limit = read_limit(call, {.by_default = 20, .at_most = 100});
    const auto read = [&](Storage& store) { return store.get_recent_votes(limit); };
    return json({{"votes", value_or_empty(call, read)}});
}

}  // namespace

RouteTable chat_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/chat", AuthUser, list_chat, "Chat history, newest first"},
        {"GET", "/votes", AuthUser, list_votes, "The most recent votes"},
    };
    return routes;
}

}  // namespace qv::web
