#include "storage/create_storage.h"

#include "storage/dsn.h"
#include "storage/sqlite/sqlite_storage.h"

namespace qv {

std::unique_ptr<Storage> create_storage(std::string_view dsn) {
    const DsnComponents components = parse_dsn(dsn);
    if (components.protocol == StorageProtocol::Sqlite) {
        return std::make_unique<SqliteStorage>(components.database);
    }
    throw Error("MySQL is not supported yet");
}

}  // namespace qv
