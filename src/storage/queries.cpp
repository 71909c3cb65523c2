#include "storage/queries.h"

namespace qv {

void run_migration(std::string_view prefix, const std::function<void()>& migration) {
    try {
        migration();
    } catch (const StorageError& error) {
        if (error.kind != StorageError::Kind::QueryFailed) throw;
        throw StorageError(error.kind, fmt::format("{}{}", prefix, error.detail));
    }
}

Storage::Id save_record(sql::Database& database, std::string_view table, Storage::Id id,
                        sql::Columns columns) {
    const Time at = now();
    columns.push_back({"updated_at", at});
    if (id > 0) {
        database.update(table, columns, id);
        return id;
    }
    columns.push_back({"created_at", at});
    database.grouped_transaction([&](sql::Connection& db) { id = db.insert(table, columns); });
    return id;
}

sql::Column server_reference(std::optional<Storage::Id> server_id) {
    if (!server_id) return {"server_id", nullptr};
    return {"server_id", *server_id, sql::Existing::Replace,
            "(SELECT id FROM servers WHERE id = ?)"};
}

sql::Columns chat_columns(const ChatMessage& message) {
    sql::Columns columns = sql::columns_of(message, {"id", "server_id"});
    columns.push_back(server_reference(message.server_id));
    return columns;
}

std::string like_pattern(std::string_view text) {
    return fmt::format("%{}%", text);
}

}  // namespace qv
