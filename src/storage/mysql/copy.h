#pragma once

#include <stop_token>

#include "storage/mysql/connection.h"

namespace qv::sql {

// Copies every table and column that a SQLite database and the MySQL schema have in common, in one
// transaction and in bounded memory. `target` is left without autocommit. Throws Error
// "Read TABLE: ..." or "Write TABLE: ..."; the target then has the rows that it had before.
void do_migrate(Connection& source, MysqlConnection& target, const std::stop_token& stop = {});

}  // namespace qv::sql
