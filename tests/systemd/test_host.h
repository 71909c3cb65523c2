#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/process.h"
#include "support/api_client.h"
#include "support/temp_dir.h"

namespace qv::test {

// Boots a disposable host with an update server that offers this build from /srv. The test's
// thread joins the host's network, so "127.0.0.1" is the host's loopback for it and its children.
// Where no host can be booted the test is skipped, or fails if CI is "true".
class TestHost : public testing::Test {
protected:
    static constexpr const char* update_url = "http://127.0.0.1:8000";
    static constexpr const char* master_url = "http://127.0.0.1:2727";
    static constexpr const char* game_archive_path = "/srv/q3ut4/UrbanTerror434_full.zip";

    void SetUp() override;
    // Fails the test after a sanitizer report of a service, and prints the journal on failure.
    void TearDown() override;

    // Runs a program as root.
    ProcessResult run(std::vector<std::string> command, std::string input = {}) const;
    // The trimmed output of a bash command. Throws Error when it fails.
    std::string shell(const std::string& command) const;
    // The host's file as this process can open it.
    std::filesystem::path file(const std::string& absolute_path) const;
    bool is_active(const std::string& unit) const;
    // The users, units, sudoers rules and installed files, one per line.
    std::string inventory() const;

    // Downloads the published installer and pipes it into bash, as an operator does.
    ProcessResult try_install(const std::string& arguments) const;
    void install(const std::string& arguments) const;  // throws Error when it fails
    // Installs a master and signs `api` in.
    void install_master();
    // The installer's arguments for joining that master.
    std::string pairing_options() const;

    // Offers a download of the game whose server is the simulated one, or the given executable.
    void write_game_archive(const std::string& executable = {}) const;
    static Json game_settings(const std::string& install_path);

    // Polls with a deadline that allows for restarts of services. Throws Error when it passes.
    static void await(const std::string& what, const std::function<bool()>& condition);
    // The body of a response with a 2xx status. Throws Error for any other.
    static Json successful(const ApiResponse& response);

    ApiClient api{std::string(master_url) + "/api/v1"};

private:
    ProcessResult testhost(const std::string& verb, const std::vector<std::string>& arguments = {},
                           std::string input = {}) const;
    void start_update_server() const;

    TempDir state_;
    std::string systemd_process_;  // "/proc/PID"; empty without a host
    Descriptor own_network_;
};

}  // namespace qv::test
