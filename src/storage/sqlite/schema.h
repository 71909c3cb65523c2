#pragma once

#include "storage/sql/connection.h"

namespace qv::sql {

// Brings a SQLite database of any age to the present schema. On one that is there already nothing
// changes. To be called in a transaction.
void migrate_sqlite(Connection& connection);

}  // namespace qv::sql
