#include "storage/create_storage.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "base/log.h"
#include "base/pattern.h"
#include "storage/dsn.h"
#include "storage/mysql/connection.h"
#include "storage/mysql/mysql_storage.h"
#include "storage/mysql/schema.h"
#include "storage/sqlite/connection.h"
#include "storage/sqlite/schema.h"
#include "storage/sqlite/sqlite_storage.h"

namespace qv {
namespace {

// Migrates the database in a transaction that is rolled back.
void try_sqlite_migration(const std::string& path) {
    sql::SqliteConnection connection(path);
    const sql::Transaction uncommitted(connection);
    sql::migrate_sqlite(connection);
}

// An existing database needs this too, for its journal.
void require_writable_directory(const std::filesystem::path& directory) {
    if (::access((directory / ".").c_str(), W_OK) != 0) {
        throw Error("cannot write to '{}': {}", directory.string(), system_error_text(errno));
    }
    if (std::error_code ignored; space(directory, ignored).available == 0) {
        throw Error("'{}' has no free space", directory.string());
    }
}

void check_sqlite(const std::string& path) {
    namespace fs = std::filesystem;
    const std::string file = path.substr(0, path.find('?'));
    if (file.empty() || file == ":memory:") return try_sqlite_migration(path);

    std::error_code error;
    const fs::path target = fs::weakly_canonical(fs::absolute(file, error), error);
    if (error) throw Error("{}: {}", file, system_error_text(error.value()));
    require_writable_directory(target.parent_path());
    if (is_regular_file(target, error)) return try_sqlite_migration(path);
    if (exists(symlink_status(target, error))) throw Error("'{}' is not a file", file);

    // Opening the file would create it, so its options are tried on a database in memory.
    const std::string options = path.substr(file.size());
    static const Pattern needs_file("[?&](mode=rw|immutable=1)(&|$)");
    if (needs_file.found_in(options)) throw Error("'{}' does not exist", file);
    try_sqlite_migration(":memory:" + options);
}

}  // namespace

std::unique_ptr<Storage> create_storage(std::string_view dsn) {
    const DsnComponents components = parse_dsn(dsn);
    if (components.protocol == StorageProtocol::Sqlite) {
        auto store = std::make_unique<SqliteStorage>(components.database);
        log::info("SQLite storage connected", {{"url", dsn}});
        return store;
    }
    auto store = std::make_unique<MysqlStorage>(components);
    log::info("MySQL storage connected", {{"url", masked_dsn(dsn)}});
    return store;
}

void check_storage(std::string_view dsn) {
    const DsnComponents components = parse_dsn(dsn);
    if (components.protocol == StorageProtocol::Sqlite) return check_sqlite(components.database);
    sql::MysqlConnection connection(components);
    sql::check_mysql(connection);
}

}  // namespace qv
