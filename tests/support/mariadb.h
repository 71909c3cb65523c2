#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/program.h"
#include "support/temp_dir.h"

namespace qv::test {

// A MariaDB server of the test's own, in a temporary folder and reachable from this machine only.
// It is made for speed: what it holds does not survive the test.
class MariaDb {
public:
    static constexpr const char* user = "quorvane";
    static constexpr const char* password = "p@ss:w/rd %41";

    MariaDb();

    // The server that the tests of this program share, started when it is first asked for.
    static MariaDb& shared();

    std::uint16_t port() const { return port_; }
    // The connection string of a new, empty database.
    std::string new_database();
    // The same for a database that is used again and again: its tables stay, their rows go. Much
    // quicker where every test wants a store of its own.
    std::string emptied_database();

    // Ends the server, and with it all connections, and starts it again on the same data and port.
    void restart();
    // The same, but from now on the server lets in only who encrypts.
    void restart_encrypted();
    // SIGSTOP freezes the server and SIGCONT resumes it.
    void signal(int number) const { server_->signal(number); }

private:
    void start(const std::vector<std::string>& options = {});
    std::string dsn(std::string_view database) const;

    TempDir folder_;
    std::uint16_t port_;
    std::unique_ptr<Program> server_;
    int databases_ = 0;
};

}  // namespace qv::test
