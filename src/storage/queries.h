#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "storage/records.h"
#include "storage/sql/database.h"
#include "storage/storage.h"

// What the operations of several areas have in common.
namespace qv {

// Runs a migration. The message of a failed query gets the prefix.
void run_migration(std::string_view prefix, const std::function<void()>& migration);

// Inserts a row whose id is not above 0, otherwise changes the row of that id. Returns the id.
Storage::Id save_record(sql::Database& database, std::string_view table, Storage::Id id,
                        sql::Columns columns);

// See Storage::change_server(). `columns_of_record` returns all columns that may have changed.
template <class T>
bool change_record(sql::Database& database, Storage::Id id, const std::function<void(T&)>& change,
                   auto&& columns_of_record) {
    bool exists = false;
    database.grouped_transaction([&](sql::Connection& db) {
        auto record = db.one<T>(sql::select<T>("WHERE id = ?").append(db.lock_clause()), id);
        exists = record.has_value();
        if (!exists) return;
        change(*record);
        sql::Columns columns = columns_of_record(*record);
        columns.push_back({"updated_at", now()});
        db.update(sql::table_of<T>, columns, id);
    });
    return exists;
}

// The column server_id of a row that belongs to a server; NULL when there is no such server.
sql::Column server_reference(std::optional<Storage::Id> server_id);

sql::Columns chat_columns(const ChatMessage& message);

// A LIKE pattern that matches any value containing the text.
std::string like_pattern(std::string_view text);

}  // namespace qv
