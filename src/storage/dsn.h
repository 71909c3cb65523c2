#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "storage/storage.h"

namespace qv {

// A parsed connection string: "sqlite://PATH", "sqlite://:memory:" or
// "mysql://[USER[:PASSWORD]@]HOST[:PORT]/DATABASE". User and password may be percent-encoded; an
// "@" in the password need not be.
struct DsnComponents {
    StorageProtocol protocol = StorageProtocol::Sqlite;
    std::optional<std::string> user;
    std::optional<std::string> password;
    std::string host;
    std::optional<std::uint16_t> port;
    std::string database;  // for SQLite the path
};

// Throws Error with a message for the administrator.
DsnComponents parse_dsn(std::string_view dsn);

// The password of a MySQL connection string as it is written there, not decoded.
std::optional<std::string_view> dsn_password(std::string_view dsn);

// The connection string with other text in place of its password; unchanged when it has none.
std::string replace_dsn_password(std::string_view dsn, std::string_view text);

// The connection string with *** for its password, as logs and error texts may show it.
std::string masked_dsn(std::string_view dsn);

}  // namespace qv
