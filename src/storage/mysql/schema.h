#pragma once

#include "storage/sql/connection.h"

namespace qv::sql {

// Migrates a MySQL database of any earlier version to the current schema. Idempotent.
void migrate_mysql(Connection& connection);

}  // namespace qv::sql
