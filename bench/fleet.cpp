// The master process under the load of a fleet, on SQLite with 100,000 known players. Every
// simulated bot has 16 players and a websocket, sends one event a second (every tenth is chat), and
// polls, pushes and sends heartbeats at the default intervals.
//
// Targets: no failures, no server offline, under 200 MB and one core, and a cost_ratio (processor
// time per bot relative to the smallest fleet) of at most 1.5.
#include "support/fleet.h"

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <atomic>

#include "base/file.h"
#include "base/text.h"
#include "base/thread.h"
#include "failure.h"
#include "model/pushed.h"
#include "net/certificates.h"
#include "net/http_server.h"
#include "net/websocket_client.h"
#include "record/json.h"
#include "storage/create_storage.h"
#include "support/memory_usage.h"
#include "sync/protocol/message.h"

namespace qv {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int known_players = 100'000;
constexpr int players_per_bot = 16;
constexpr int poll_seconds = 2;
constexpr int heartbeat_seconds = 15;
constexpr int push_seconds = 30;
constexpr auto ramp_up = 10s;
constexpr auto warm_up = 20s;  // covers the ramp-up and the map scans after registration
constexpr auto measured = 60s;

sync::PlayerSync player(int number) {
    const std::uint64_t group_bits = number % 1000 == 0 ? 16 : 0;
    return {fmt::format("{:032X}", number), fmt::format("Player{}", number), "192.0.2.7",
            group_bits};
}

void add_known_players(Storage& storage) {
    std::vector<PushedPlayer> players;
    for (int number = 0; number < known_players; ++number) {
        const sync::PlayerSync known = player(number);
        players.push_back({known.guid, known.name, known.ip, {}, known.group_bits});
    }
    storage.save_pushed_players(0, players);
    for (const PushedPlayer& admin : players) {
        if (admin.group_bits == 0) continue;
        storage.set_client_group_bits(storage.ensure_client(admin.guid, ""), admin.group_bits);
    }
}

net::TlsFiles issue_certificate(const test::MasterProcess& master, int number) {
    const test::Certificates& ca = master.certificates();
    const auto minted =
        net::generate_client_cert(read_file(ca.ca()), read_file(ca.ca_key()), "bot");
    const net::TlsFiles files{master.directory() / fmt::format("{}.pem", number),
                              master.directory() / fmt::format("{}.key", number), ca.ca()};
    replace_file(files.certificate, minted.cert_pem);
    replace_file(files.key, minted.key_pem);
    return files;
}

// Throws Error at the first request that fails.
class SimulatedBot {
public:
    SimulatedBot(const std::string& master_url, const net::TlsFiles& tls, int number)
        : url_(master_url + "/internal"),
          number_(number),
          http_({.ca_certificate = tls.ca_certificate,
                 .client_certificate = tls.certificate,
                 .client_key = tls.key}),
          socket_(url_ + "/ws", {tls}) {
        const sync::RegisterRequest request{"bot", "", 0, net::cert_fingerprint(tls.certificate)};
        id_ = record::from_json<sync::RegisterResponse>(post("/register", request)).server_id;
        socket_.send(record::to_json(sync::SyncMessage(sync::message::Heartbeat{heartbeat()})));
    }

    // Returns the longest time that the requests of one second took.
    Clock::duration run(const std::stop_token& stop) {
        Clock::duration slowest{};
        auto due = Clock::now();
        for (int second = number_; !stop.stop_requested(); ++second) {
            const auto start = Clock::now();
            send_event(second);
            if (second % poll_seconds == 0) poll();
            if (second % heartbeat_seconds == 0) post("/heartbeat", heartbeat());
            if (second % push_seconds == 0) push_players();
            slowest = std::max(slowest, Clock::now() - start);
            due += 1s;
            socket_.receive(std::max<Clock::duration>(due - Clock::now(), 1ms), stop);
        }
        return slowest;
    }

private:
    static std::string checked(net::HttpResponse response) {
        if (!response.ok()) throw Error("status {}", response.status);
        return std::move(response.body);
    }

    template <class Body>
    std::string post(const std::string& path, const Body& body) const {
        return checked(http_.post(url_ + path, record::to_json(body)));
    }

    sync::HeartbeatRequest heartbeat() const {
        return {id_, "online", "ut4_casa", players_per_bot, players_per_bot};
    }

    void send_event(int second) const {
        const int slot = second % players_per_bot;
        const sync::PlayerSync speaker = player(number_ * players_per_bot + slot);
        const Json data = {{"Text", "good game"}, {"guid", speaker.guid}, {"name", speaker.name}};
        const char* type = second % 10 == 0 ? "9" : "30";  // say, item pickup
        post("/events", sync::EventBatch{id_, {{type, now(), slot, {}, data}}});
    }

    void poll() const {
        const auto pending = record::from_json<sync::PendingRequestsResponse>(
            checked(http_.get(fmt::format("{}/requests/{}", url_, id_))));
        for (const auto& item : pending.requests) {
            post("/responses", sync::ClientResponseSubmission{
                                   item.request_id, sync::response::MapList{{"ut4_casa"}}});
        }
    }

    void push_players() const {
        sync::PlayerSyncBatch batch{id_, {}};
        for (int slot = 0; slot < players_per_bot; ++slot) {
            batch.players.push_back(player(number_ * players_per_bot + slot));
        }
        post("/players", batch);
    }

    const std::string url_;
    const int number_;
    const net::HttpClient http_;
    net::WebSocketClient socket_;
    std::int64_t id_ = 0;
};

double processor_seconds(pid_t process) {
    const std::string stat = read_file(fmt::format("/proc/{}/stat", process));
    const auto fields = words(std::string_view(stat).substr(stat.rfind(')') + 1));
    const long ticks = *parse_number<long>(fields.at(11)) + *parse_number<long>(fields.at(12));
    return static_cast<double>(ticks) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

void fleet(benchmark::State& state) {
    const int size = static_cast<int>(state.range(0));
    test::MasterProcess master;
    master.stop();
    add_known_players(*create_storage(master.database()));
    master.start();
    net::raise_descriptor_limit();  // for the simulated bots
    std::vector<net::TlsFiles> certificates;
    for (int i = 0; i < size; ++i) certificates.push_back(issue_certificate(master, i));

    std::atomic<int> failures = 0;
    std::vector<Clock::duration> slowest(certificates.size());
    std::vector<std::jthread> bots;
    for (int i = 0; i < size; ++i) {
        bots.emplace_back([&, i, index = bots.size()](const std::stop_token& stop) {
            try {
                sleep_for(std::chrono::nanoseconds(ramp_up) * i / size, stop);
                slowest[index] = SimulatedBot(master.sync_url(), certificates[index], i).run(stop);
            } catch (const Error& error) {
                fmt::print(stderr, "bot {}: {}\n", i, error.what());
                ++failures;
            }
        });
    }
    std::this_thread::sleep_for(warm_up);

    const pid_t process = master.program().pid();
    const double before = processor_seconds(process);
    for (auto _ : state) std::this_thread::sleep_for(measured);
    const double cores = (processor_seconds(process) - before) / measured.count();
    static const double first_cost = cores / size;
    state.counters["cores"] = cores;
    state.counters["cost_ratio"] = cores / size / first_cost;
    state.counters["peak_MB"] = test::peak_resident_megabytes(process);
    const std::string output = master.program().output();

    for (std::jthread& bot : bots) bot.request_stop();
    bots.clear();
    state.counters["slowest_s"] = std::chrono::duration<double>(std::ranges::max(slowest)).count();
    if (failures > 0) bench::fail(state, "requests failed");
    if (output.find(" offline") != output.npos) bench::fail(state, "a server went offline");
    if (output.find("Failed to") != output.npos) bench::fail(state, "the master logged a failure");
}
BENCHMARK(fleet)->Arg(50)->Arg(500)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace qv

int main(int argc, char** argv) {
    return qv::bench::run_all(argc, argv);
}
