#include "storage/create_storage.h"

#include "base/log.h"
#include "storage/dsn.h"
#include "storage/mysql/mysql_storage.h"
#include "storage/sqlite/sqlite_storage.h"

namespace qv {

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

}  // namespace qv
