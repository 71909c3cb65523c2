#pragma once

#include <memory>
#include <string_view>

#include "core/storage.h"

namespace qv {

// Opens the store that the connection string names and brings its schema up to date. Throws
// StorageError, without the string's password, when that fails.
std::unique_ptr<Storage> create_storage(std::string_view connection);

}  // namespace qv
