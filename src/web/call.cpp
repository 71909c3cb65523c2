#include "web/call.h"

#include <utility>

#include "base/log.h"
#include "model/accounts.h"

namespace qv::web {

const BotContext& Call::bot() const {
    if (app.bot_context == nullptr) throw Failure(503, "Not available in master mode");
    return *app.bot_context;
}

void Call::audit(std::string_view action, std::string detail) const {
    AuditEntry entry;
    entry.admin_user_id = claims.user_id;
    entry.action = action;
    entry.detail = std::move(detail);
    try {
        // A token can outlive its account; the entry then records only the name.
        if (!app.storage.get_admin_user_by_id(claims.user_id)) {
            entry.admin_user_id.reset();
            if (!claims.sub.empty()) entry.detail += fmt::format(" (by {})", claims.sub);
        }
        app.storage.save_audit_entry(entry);
    } catch (const StorageError& error) {
        log::error("Failed to write audit entry", {{"action", action}, {"error", error.what()}});
    }
}

}  // namespace qv::web
