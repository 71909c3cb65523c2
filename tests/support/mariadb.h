#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/program.h"
#include "support/temp_dir.h"

namespace qv::test {

// A private MariaDB server on loopback with its data in a temporary directory, tuned for speed over
// durability.
class MariaDb {
public:
    static constexpr const char* user = "quorvane";
    static constexpr const char* password = "p@ss:w/rd %41";

    MariaDb();

    // The server shared by all tests of this program, started on first use.
    static MariaDb& shared();

    std::uint16_t port() const { return port_; }
    // The connection string of a new, empty database.
    std::string new_database();
    // The same for a reused database whose rows are deleted. Much faster than creating the tables
    // again.
    std::string emptied_database();
    void run_as_root(const std::string& statement) const;

    // Restarts the server with the same data and port, which drops all connections.
    void restart();
    // The same, but the server then requires TLS.
    void restart_encrypted();
    // SIGSTOP freezes the server and SIGCONT resumes it.
    void signal(int number) const { server_->signal(number); }

private:
    void start(const std::vector<std::string>& options = {});
    std::string dsn(std::string_view database) const;

    TempDir directory_;
    std::uint16_t port_;
    std::unique_ptr<Program> server_;
    int databases_ = 0;
};

}  // namespace qv::test
