#pragma once

#include <memory>
#include <string_view>

#include "storage/storage.h"

namespace qv {

// Opens the database of a connection string (see storage/dsn.h) and migrates its schema. Throws
// StorageError for database failures and Error otherwise; messages never contain the password.
std::unique_ptr<Storage> create_storage(std::string_view dsn);

// Throws in the same way if create_storage() could not open the database, which it neither creates
// nor changes.
void check_storage(std::string_view dsn);

}  // namespace qv
