#include "model/accounts.h"
#include "storage/queries.h"

namespace qv {

using sql::columns_of;
using sql::select;

std::optional<AdminUser> Storage::get_admin_user(std::string_view username) {
    return database_.one<AdminUser>(select<AdminUser>("WHERE username = ?"), username);
}

std::optional<AdminUser> Storage::get_admin_user_by_id(Id id) {
    return database_.one<AdminUser>(select<AdminUser>("WHERE id = ?"), id);
}

std::vector<AdminUser> Storage::get_admin_users() {
    return database_.all<AdminUser>(select<AdminUser>("ORDER BY id"));
}

Storage::Id Storage::save_admin_user(const AdminUser& user) {
    return save_record(database_, "admin_users", user.id,
                       columns_of(user, {"id", "created_at", "updated_at"}));
}

void Storage::update_admin_user(Id id, std::optional<std::string_view> password_hash,
                                std::optional<std::string_view> role) {
    sql::Columns columns{{"updated_at", now()}};
    if (password_hash) columns.push_back({"password_hash", *password_hash});
    if (role) columns.push_back({"role", *role});
    database_.update("admin_users", columns, id);
}

void Storage::delete_admin_user(Id id) {
    database_.transaction([&](sql::Connection& db) {
        if (db.one<Id>("SELECT id FROM audit_log WHERE admin_user_id = ? LIMIT 1", id)) {
            throw StorageError(StorageError::Kind::QueryFailed,
                               "the account has entries in the audit log and cannot be deleted");
        }
        db.execute("DELETE FROM admin_notes WHERE admin_user_id = ?", id);
        db.execute("DELETE FROM admin_users WHERE id = ?", id);
    });
}

Storage::Id Storage::save_audit_entry(const AuditEntry& entry) {
    sql::Columns columns = columns_of(entry, {"id", "server_id"});
    columns.push_back(server_reference(entry.server_id));
    return database_.insert("audit_log", columns);
}

std::vector<AuditEntry> Storage::get_audit_log(std::uint32_t limit, std::uint32_t offset) {
    return database_.all<AuditEntry>(
        select<AuditEntry>("ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"), limit, offset);
}

std::vector<AuditEntry> Storage::get_audit_log_by_server(Id server_id, std::uint32_t limit,
                                                         std::uint32_t offset) {
    return database_.all<AuditEntry>(
        select<AuditEntry>(
            "WHERE server_id = ? ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?"),
        server_id, limit, offset);
}

std::optional<AdminNote> Storage::get_admin_note(Id admin_user_id) {
    return database_.one<AdminNote>(select<AdminNote>("WHERE admin_user_id = ?"), admin_user_id);
}

void Storage::save_admin_note(Id admin_user_id, std::string_view content) {
    database_.upsert("admin_notes", {{"admin_user_id", admin_user_id, sql::Existing::Key},
                                     {"content", content},
                                     {"updated_at", now()}});
}

}  // namespace qv
