#pragma once

#include <memory>
#include <string_view>

#include "storage/storage.h"

namespace qv {

// Opens the store that the connection string names (see storage/dsn.h) and brings its schema up to
// date. Throws Error, without the string's password, when that fails: StorageError when it is the
// database that refuses.
std::unique_ptr<Storage> create_storage(std::string_view dsn);

}  // namespace qv
