#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "support/api_client.h"
#include "support/certificates.h"
#include "support/game_server.h"
#include "support/program.h"
#include "support/temp_dir.h"

// A fleet of real processes on loopback. Constructors start their process, wait until it is ready
// and throw Error, with its output, when it is not.
//
//     MasterProcess master;
//     GameServer game;
//     BotProcess bot(master, "alpha", &game);
//     master.api().post(fmt::format("/servers/{}/say", bot.id()), {{"message", "hi"}});
//     game.wait_for_any("say");
//
// `overrides` is a JSON merge patch for the configuration file, such as
// {{"client", {{"sync_interval", 5}}}}. Updates and the map repository are off unless it says so.
namespace qv::test {

// The executable in one run mode, in a temporary directory that is its working directory and its
// HOME. It is killed with the object.
class FleetProcess {
public:
    const std::filesystem::path& directory() const { return directory_.path(); }
    std::filesystem::path config_path() const { return directory_ / "quorvane.toml"; }
    std::string database() const;  // the connection string of the default store

    // Starts the process again after it has ended, and waits for its ready message.
    void start();
    // The same without waiting, for example while the master is away.
    void launch();
    // End the process with SIGTERM or SIGKILL and return the exit status.
    int stop();
    int kill();
    void restart();

    // The current or latest run: its output, and its exit status when it ends by itself.
    Program& program() const { return *program_; }
    // Waits until this run has printed the text. Throws Error when it does not.
    void expect_output(std::string_view text) const;

protected:
    FleetProcess(std::string mode, std::string ready_message);
    void write_config(const Json& tables, const Json& overrides) const;

private:
    const std::string mode_;
    const std::string ready_message_;
    TempDir directory_;
    std::unique_ptr<Program> program_;
};

// What pairing gives to a bot or hub.
struct Paired {
    std::int64_t id = 0;
    Certificates::Pair files;
};

// A master with its own CA. Its ports and tokens stay valid across restarts.
class MasterProcess : public FleetProcess {
public:
    static constexpr const char* admin_password = "fleet-admin-password";

    explicit MasterProcess(const Json& overrides = Json::object());

    std::uint16_t web_port() const { return web_port_; }
    std::string web_url() const;   // "http://127.0.0.1:port"
    std::string sync_url() const;  // "https://127.0.0.1:port"
    const Certificates& certificates() const { return certificates_; }

    // The web API below "/api/v1", signed in as "admin" on first use.
    const ApiClient& api();
    // The internal API below "/internal", called with that certificate.
    ApiClient internal_api(const Certificates::Pair& files) const;

    // Pairs a "server" or a "hub" through quick-connect and writes its PEM files to the directory.
    Paired pair(const std::string& name, std::string_view kind,
                const std::filesystem::path& directory);

private:
    Certificates certificates_;
    const std::uint16_t web_port_;
    const std::uint16_t sync_port_;
    std::optional<ApiClient> api_;
};

// A paired client bot that syncs every second. It is ready once it has registered; with a game
// server, the constructor also waits until it follows the game log. Without one it waits for a
// configuration from the master. Nothing restarts it when it exits after a configuration change.
class BotProcess : public FleetProcess {
public:
    BotProcess(MasterProcess& master, const std::string& name, const GameServer* game,
               const Json& overrides = Json::object());

    std::int64_t id() const { return id_; }

private:
    std::int64_t id_ = 0;
};

// A paired hub with the shortest heartbeat interval, ready once it has registered.
class HubProcess : public FleetProcess {
public:
    HubProcess(MasterProcess& master, const std::string& name,
               const Json& overrides = Json::object());

    std::int64_t id() const { return id_; }

private:
    std::int64_t id_ = 0;
};

}  // namespace qv::test
