#include "storage/mysql/mysql_storage.h"

#include "base/log.h"
#include "storage/mysql/connection.h"
#include "storage/mysql/schema.h"
#include "storage/queries.h"

namespace qv {

MysqlStorage::MysqlStorage(const DsnComponents& dsn)
    : Storage(pool_),
      pool_([dsn] { return std::make_unique<sql::MysqlConnection>(dsn); }, {.connections = 10}) {
    // Altering a large table may take minutes.
    sql::MysqlConnection connection(dsn, sql::MysqlConnection::no_timeout);
    run_migration("MySQL migration error: ", [&] { sql::migrate_mysql(connection); });
    log::info("MySQL migrations complete");
}

std::vector<std::string> MysqlStorage::get_tables() {
    return database_.all<std::string>(
        "SELECT table_name FROM information_schema.tables WHERE table_schema = DATABASE() "
        "ORDER BY table_name");
}

}  // namespace qv
