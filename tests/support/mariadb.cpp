#include "support/mariadb.h"

#include <chrono>
#include <csignal>
#include <vector>

#include "base/error.h"
#include "base/process.h"
#include "storage/mysql/connection.h"
#include "support/free_port.h"

namespace qv::test {

namespace {

// On a busy machine, an attempt to connect can time out.
sql::MysqlConnection administrator(std::uint16_t port) {
    const DsnComponents dsn{.protocol = StorageProtocol::Mysql,
                            .user = "root",
                            .password = {},
                            .host = "127.0.0.1",
                            .port = port,
                            .database = ""};
    for (int attempts = 1;; ++attempts) {
        try {
            return sql::MysqlConnection(dsn, sql::MysqlConnection::no_timeout);
        } catch (const StorageError&) {
            if (attempts == 6) throw;
        }
    }
}

}  // namespace

MariaDb::MariaDb() : port_(free_port()) {
    ProcessOptions options;
    options.directory = directory_.path();
    const ProcessResult installed = run_process(
        {"/usr/bin/mariadb-install-db", "--no-defaults",
         "--datadir=" + (directory_ / "data").string(), "--tmpdir=" + directory_.path().string(),
         "--auth-root-authentication-method=normal", "--skip-test-db"},
        options);
    if (installed.status != 0) {
        throw Error("mariadb-install-db: {}{}", installed.output, installed.errors);
    }
    start();

    auto root = administrator(port_);
    root.run_once(fmt::format("CREATE USER {}@'%' IDENTIFIED BY '{}'", user, password));
    root.run_once(fmt::format("GRANT ALL ON *.* TO {}@'%'", user));
}

MariaDb& MariaDb::shared() {
    static MariaDb server;
    return server;
}

void MariaDb::start(const std::vector<std::string>& options) {
    std::vector<std::string> command{"/usr/bin/setpriv",
                                     "--pdeathsig=KILL",
                                     "/usr/sbin/mariadbd",
                                     "--no-defaults",
                                     "--user=root",  // required of root, ignored for others
                                     "--datadir=" + (directory_ / "data").string(),
                                     "--tmpdir=" + directory_.path().string(),
                                     "--socket=",
                                     fmt::format("--port={}", port_),
                                     "--bind-address=127.0.0.1",
                                     "--skip-name-resolve",
                                     "--innodb-buffer-pool-size=32M",
                                     "--innodb-flush-method=nosync",
                                     "--innodb-flush-log-at-trx-commit=0",
                                     "--innodb-file-per-table=0",
                                     "--sync-frm=0"};
    command.insert(command.end(), options.begin(), options.end());
    server_ = std::make_unique<Program>(std::move(command));
    if (!server_->wait_for("ready for connections", std::chrono::seconds(60))) {
        throw Error("MariaDB does not start: {}", server_->output());
    }
}

void MariaDb::restart() {
    server_->signal(SIGTERM);
    server_->wait();
    start();
}

void MariaDb::restart_encrypted() {
    const std::string key = directory_ / "key.pem";
    const std::string certificate = directory_ / "certificate.pem";
    const ProcessResult made =
        run_process({"/usr/bin/openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj",
                     "/CN=test", "-keyout", key, "-out", certificate});
    if (made.status != 0) throw Error("openssl: {}", made.errors);
    server_->signal(SIGTERM);
    server_->wait();
    start({"--ssl-key=" + key, "--ssl-cert=" + certificate, "--require-secure-transport=ON"});
}

std::string MariaDb::dsn(std::string_view database) const {
    return fmt::format("mysql://{}:p@ss%3Aw/rd %2541@127.0.0.1:{}/{}", user, port_, database);
}

void MariaDb::run_as_root(const std::string& statement) const {
    administrator(port_).run_once(statement);
}

std::string MariaDb::new_database() {
    const std::string name = fmt::format("test_{}", ++databases_);
    administrator(port_).run_once("CREATE DATABASE " + name);
    return dsn(name);
}

std::string MariaDb::emptied_database() {
    auto root = administrator(port_);
    root.run_once("CREATE DATABASE IF NOT EXISTS emptied");
    root.run_once("SET foreign_key_checks = 0");
    for (const auto& table : root.all<std::string>(
             "SELECT table_name FROM information_schema.tables WHERE table_schema = 'emptied'")) {
        root.run_once(fmt::format("DELETE FROM emptied.`{}`", table));
    }
    return dsn("emptied");
}

}  // namespace qv::test
