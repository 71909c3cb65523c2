#pragma once

#include "storage/sql/connection.h"

namespace qv::sql {

// Migrates a MySQL database of any earlier version to the current schema. Idempotent.
void migrate_mysql(Connection& connection);

// Throws Error if the account may not migrate the database, or its tables are another program's.
// Changes nothing.
void check_mysql(Connection& connection);

}  // namespace qv::sql
