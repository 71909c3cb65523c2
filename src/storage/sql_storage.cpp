#include "storage/sql_storage.h"

namespace qv {

void SqlStorage::shutdown() {
    database_.close();
}

void SqlStorage::migrate(const std::function<void()>& run, fmt::format_string<std::string&> text) {
    try {
        run();
    } catch (StorageError& error) {
        if (error.kind != StorageError::Kind::QueryFailed) throw;
        throw StorageError(error.kind, fmt::format(text, error.detail));
    }
}

Storage::Id SqlStorage::save(std::string_view table, Id id, sql::Columns columns) {
    const Time at = now();
    columns.push_back({"updated_at", at});
    if (id > 0) {
        database_.update(table, columns, id);
        return id;
    }
    columns.push_back({"created_at", at});
    database_.grouped_transaction([&](sql::Connection& db) { id = db.insert(table, columns); });
    return id;
}

sql::Column server_reference(std::optional<Storage::Id> server_id) {
    if (!server_id) return {"server_id", nullptr};
    return {"server_id", *server_id, sql::Existing::Replace,
            "(SELECT id FROM servers WHERE id = ?)"};
}

std::string like_pattern(std::string_view text) {
    return fmt::format("%{}%", text);
}

}  // namespace qv
