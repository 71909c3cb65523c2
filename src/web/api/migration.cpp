#include "storage/migration.h"

#include <mutex>

#include "base/log.h"
#include "net/http_client.h"
#include "storage/dsn.h"
#include "web/route.h"

namespace qv::web {
namespace {

struct MigrateRequest {
    std::string host;
    std::optional<std::uint16_t> port;
    std::string username;
    std::string password;
    std::optional<std::string> database;

    QV_RECORD(MigrateRequest,
              QV_FIELD(host),
              QV_FIELD(port),
              QV_FIELD(username),
              QV_FIELD(password).secret(),
              QV_FIELD(database));
};

constexpr std::uint16_t default_port = 3306;

std::string connection_string(const MigrateRequest& request) {
    const std::string database = request.database.value_or("quorvane");
    if (!is_database_name(database)) {
        throw Failure(
            400, "Invalid database name. Use only letters, numbers, underscores, and hyphens.");
    }
    // With one of these the string would name another server than the request does.
    if (request.host.find_first_of(":/@") != std::string::npos) {
        throw Failure(400,
                      "Cannot connect to MySQL server: the host must be a name or an IPv4 address");
    }
    return fmt::format("mysql://{}:{}@{}:{}/{}", net::url_encode(request.username),
                       net::url_encode(request.password), request.host,
                       request.port.value_or(default_port), database);
}

void repoint_config(const std::string& config_path, const std::string& dsn) {
    try {
        rewrite_config(config_path, [&](Json& file) {
            if (!file["quorvane"].is_object()) throw Error("it has no [quorvane] table");
            file["quorvane"]["database"] = dsn;
        });
    } catch (const Error& error) {
        throw Failure(500,
                      "The data was copied to MySQL, but the configuration file could not be "
                      "updated: {}. Set database in [quorvane] to {} with the password "
                      "percent-encoded, then restart the bot.",
                      error.what(), masked_dsn(dsn));
    }
}

Response migrate_to_mysql(const Call& call) {
    const auto request = call.body<MigrateRequest>();
    if (call.storage().protocol() != StorageProtocol::Sqlite) {
        throw Failure(400,
                      "Current database is not SQLite. Migration only works from SQLite to MySQL.");
    }
    const std::string dsn = connection_string(request);

    static std::mutex migration_mutex;
    const std::unique_lock lock(migration_mutex, std::try_to_lock);
    if (!lock) throw Failure(409, "A migration is already running.");
    try {
        copy_to_mysql(call.storage(), dsn, call.request.stop);
    } catch (const MysqlUnreachable& error) {
        throw Failure(400, error.what());
    }
    repoint_config(call.app.config_path, dsn);

    call.audit("db_migration", "Migrated database from SQLite to MySQL ({}:{})", request.host,
               request.port.value_or(default_port));
    log::info("Database migration from SQLite to MySQL completed", {{"mysql", masked_dsn(dsn)}});
    return json(
        {{"message", "Migration complete. Please restart the bot to use the new MySQL database."},
         {"status", "ok"}});
}

}  // namespace

RouteTable migration_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"POST", "/config/migrate-to-mysql", AdminOnly, migrate_to_mysql,
         "Copy the SQLite database to MySQL and use that from the next start"},
    };
    return routes;
}

}  // namespace qv::web
