#include "storage/migration.h"

#include "base/log.h"
#include "base/pattern.h"
#include "storage/mysql/connection.h"
#include "storage/mysql/copy.h"
#include "storage/mysql/mysql_storage.h"
#include "storage/sqlite/sqlite_storage.h"

namespace qv {
namespace {

void create_database(DsnComponents server) {
    const std::string name = std::exchange(server.database, {});
    if (!is_database_name(name)) throw Error("Cannot create database '{}': invalid name", name);
    try {
        sql::MysqlConnection(server).run_once(
            fmt::format("CREATE DATABASE IF NOT EXISTS `{}`", name));
    } catch (const StorageError& error) {
        if (error.kind == StorageError::Kind::ConnectionFailed) {
            throw MysqlUnreachable("Cannot connect to MySQL server: {}", error.detail);
        }
        throw Error("Cannot create database '{}': {}", name, error.detail);
    }
}

void create_tables(const std::string& dsn) {
    try {
        const MysqlStorage target(parse_dsn(dsn), std::chrono::seconds(10));
        log::info("MySQL storage connected", {{"url", masked_dsn(dsn)}});
    } catch (const StorageError& error) {
        throw Error("Cannot initialize MySQL database: {}", error.what());
    }
}

std::unique_ptr<sql::Connection> take_snapshot(Storage& source) {
    try {
        return dynamic_cast<SqliteStorage&>(source).snapshot();
    } catch (const StorageError& error) {
        throw Error("Cannot open SQLite database: {}", error.detail);
    }
}

}  // namespace

bool is_database_name(std::string_view name) {
    static const Pattern rule(R"(^[\p{L}\p{N}_-]*$)");
    return name.empty() || rule.found_in(name);
}

void copy_to_mysql(Storage& source, const std::string& dsn, const std::stop_token& stop) {
    const DsnComponents components = parse_dsn(dsn);
    create_database(components);
    create_tables(dsn);
    const auto snapshot = take_snapshot(source);
    try {
        sql::MysqlConnection target(components);
        sql::do_migrate(*snapshot, target, stop);
    } catch (const Error& error) {
        log::error("Database migration failed", {{"error", error.what()}});
        throw Error("Migration failed: {}", error.what());
    }
}

}  // namespace qv
