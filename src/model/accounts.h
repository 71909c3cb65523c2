#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time.h"
#include "record/table.h"

namespace qv {

// An account of the web interface.
struct AdminUser {
    std::int64_t id = 0;
    std::string username;
    std::string password_hash;
    std::string role;
    Time created_at = now();
    Time updated_at = now();

    QV_RECORD(AdminUser,
              QV_FIELD(id),
              QV_FIELD(username),
              QV_FIELD(password_hash).secret().never_written(),
              QV_FIELD(role),
              QV_FIELD(created_at),
              QV_FIELD(updated_at));
};

// An action of a web account.
struct AuditEntry {
    std::int64_t id = 0;
    std::optional<std::int64_t> admin_user_id;
    std::string action;
    std::string detail;
    std::optional<std::string> ip_address;
    Time created_at = now();
    std::optional<std::int64_t> server_id;

    QV_RECORD(AuditEntry,
              QV_FIELD(id),
              QV_FIELD(admin_user_id),
              QV_FIELD(action),
              QV_FIELD(detail),
              QV_FIELD(ip_address),
              QV_FIELD(created_at),
              QV_FIELD(server_id));
};

// The personal note of a web account.
struct AdminNote {
    std::int64_t id = 0;
    std::int64_t admin_user_id = 0;
    std::string content;
    Time updated_at = now();

    QV_RECORD(AdminNote,
              QV_FIELD(id),
              QV_FIELD(admin_user_id),
              QV_FIELD(content),
              QV_FIELD(updated_at));
};

}  // namespace qv
