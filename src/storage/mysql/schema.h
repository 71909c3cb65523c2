#pragma once

#include "storage/sql/connection.h"

namespace qv::sql {

// Brings a MySQL database of any age to the present schema. On one that is there already nothing
// changes.
void migrate_mysql(Connection& connection);

}  // namespace qv::sql
