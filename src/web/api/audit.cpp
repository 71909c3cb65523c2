#include <algorithm>

#include "model/accounts.h"
#include "web/paging.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

std::string author_name(const AuditEntry& entry, const std::vector<AdminUser>& users) {
    const auto author = std::ranges::find_if(
        users, [&](const AdminUser& user) { return user.id == entry.admin_user_id; });
    return author == users.end() ? "system" : author->username;
}

Response list_audit_log(const Call& call) {
    const Paging page = read_paging(call, {.by_default = 50, .at_most = 200});

    const auto log = or_empty(
        call, [&](Storage& store) { return store.get_audit_log(page.limit, page.offset); });
    const auto users = or_empty(call, [](Storage& store) { return store.get_admin_users(); });
    Json entries = Json::array();
    for (const AuditEntry& entry : log) {
        Json& value = entries.emplace_back(record::to_value(entry));
        value.erase("server_id");
        value["admin_username"] = author_name(entry, users);
    }
    return json({{"entries", std::move(entries)}});
}

}  // namespace

RouteTable audit_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/audit-log", AdminOnly, list_audit_log, "What web users did, newest first"},
    };
    return routes;
}

}  // namespace qv::web
