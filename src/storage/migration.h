#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "storage/storage.h"

// Moves the data of a SQLite store to a MySQL server.
namespace qv {

// The server cannot be reached, or refuses the account.
class MysqlUnreachable : public Error {
public:
    using Error::Error;
};

// Whether the name has only letters, digits, "_" and "-".
bool is_database_name(std::string_view name);

// Creates the database that the connection string names, and its tables, where they are missing.
// Then copies a snapshot of `source`, which must be a SQLite store and stays in use meanwhile. Rows
// keep their ids. The copy is one transaction, so it can be repeated after an error or a stop
// request. Throws Error with a message for the administrator, which never has the password.
void copy_to_mysql(Storage& source, const std::string& dsn, const std::stop_token& stop = {});

}  // namespace qv
