#include "fleet_demo.h"

#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "base/error.h"
#include "base/file.h"
#include "base/interrupt.h"
#include "base/log.h"
#include "base/random.h"
#include "base/thread.h"
#include "console.h"
#include "history.h"
#include "processes.h"
#include "storage/create_storage.h"
#include "support/eventually.h"
#include "support/fake_systemd.h"
#include "support/fleet.h"
#include "support/match.h"

namespace qv::demo {
namespace {

using namespace std::chrono_literals;

// Puts a `sudo` and a `systemctl` that only fail at the front of PATH, so that nothing started from
// the web interface can change this machine. Must be called before any thread starts.
void refuse_system_commands(const test::TempDir& directory) {
    for (const char* name : {"sudo", "systemctl"}) {
        test::write_fake_command(
            directory / name,
            "#!/bin/sh\necho 'The demo does not change this machine; this needs a real "
            "host.' >&2\nexit 1\n");
    }
    const char* const path = std::getenv("PATH");
    ::setenv("PATH", fmt::format("{}:{}", directory.path().string(), path ? path : "").c_str(), 1);
}

void expect_success(const test::ApiResponse& response) {
    if (response.status / 100 == 2) return;
    throw Error("the master answered {}: {}", response.status, response.body);
}

std::filesystem::path new_game_log(const test::BotProcess& bot) {
    const auto directory = bot.directory() / "urbanterror/q3ut4";
    std::filesystem::create_directories(directory);
    return directory / "games.log";
}

// A bot that gets its configuration from the master, and a game server in the bot's home directory.
struct DemoServer {
    DemoServer(test::MasterProcess& master, const std::string& name, int player_count)
        : bot(master, name, nullptr, {{"client", {{"heartbeat_interval", 3}}}}),
          game({.log = new_game_log(bot)}) {
        game.set_cvar("sv_hostname", name);
        const Json censor = {{"name", "censor"}, {"settings", {{"bad_words", {"shit"}}}}};
        expect_success(master.api().put(fmt::format("/servers/{}/config", bot.id()),
                                        {{"address", "127.0.0.1"},
                                         {"port", game.port()},
                                         {"rcon_password", game.password()},
                                         {"game_log", game.log_path()},
                                         {"server_cfg_path", write_game_files(game)},
                                         {"plugins", Json::array({censor})}}));
        players = start_thread("players", [this, player_count](const std::stop_token& stop) {
            test::Match match(game, player_count, static_cast<unsigned>(player_count));
            while (std::ssize(game.slots()) < player_count - 2) match.step();
            while (sleep_for(400ms, stop)) match.step();
        });
    }

    test::BotProcess bot;
    test::GameServer game;
    std::jthread players;
};

// Does what systemd does on a real host: starts a bot or hub again after it has exited, unless it
// has been removed. `record` is its path in the web API.
void restart_if_exited(test::FleetProcess& process, const std::string& record,
                       test::MasterProcess& master) {
    if (process.program().has_exited() && master.api().get(record).status == 200) process.launch();
}

void add_fleet_history(test::MasterProcess& master, const std::vector<Storage::Id>& servers,
                       Storage::Id hub_id) {
    const log::Capture quiet;  // the store logs its migration
    const auto storage = create_storage(master.database());
    add_history(*storage, servers);
    add_player_groups(*storage, servers);
    test::eventually([&] { return !storage->get_host_metrics(hub_id, now() - 1h).empty(); });
    add_load_history(*storage, hub_id);
}

}  // namespace

void run_fleet() {
    const test::TempDir commands;
    refuse_system_commands(commands);
    const Interrupt interrupt;
    Console console;
    console.print("Starting a master, two bots and a hub...\n");

    const std::uint16_t port = choose_web_port();
    test::MasterProcess master(Json{{"web", {{"port", port}}}});
    const std::string password = random_text(10);
    expect_success(master.api().put(
        "/users/me/password",
        {{"current_password", test::MasterProcess::admin_password}, {"new_password", password}}));

    test::HubProcess hub(master, "This machine");
    DemoServer first(master, "Night Owls", 12);
    DemoServer second(master, "Beginners welcome", 6);
    {
        const std::jthread supervisor =
            start_thread("supervisor", [&](const std::stop_token& stop) {
                while (sleep_for(1s, stop)) {
                    for (test::BotProcess* bot : {&first.bot, &second.bot}) {
                        restart_if_exited(*bot, fmt::format("/servers/{}", bot->id()), master);
                    }
                    restart_if_exited(hub, fmt::format("/hubs/{}", hub.id()), master);
                }
            });
        add_fleet_history(master, {first.bot.id(), second.bot.id()}, hub.id());

        console.print(
            "\n     The game servers are simulated, and the history before now is invented.\n"
            "     The hub reports this machine's load. Installing a bot or a game server\n"
            "     needs a real host: here, sudo and systemctl refuse every command.\n");
        console.show_sign_in(port, password, /*pinned=*/false);
        interrupt.wait();
    }
    kill_processes_using(master.config_path());
}

}  // namespace qv::demo
