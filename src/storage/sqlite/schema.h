#pragma once

#include "storage/sql/connection.h"

namespace qv::sql {

// Migrates a SQLite database of any earlier version to the current schema. Idempotent. Call it
// inside a transaction.
void migrate_sqlite(Connection& connection);

}  // namespace qv::sql
