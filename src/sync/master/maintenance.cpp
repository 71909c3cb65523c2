#include "sync/master/maintenance.h"

#include "base/log.h"
#include "base/thread.h"
#include "model/fleet.h"
#include "sync/master/master.h"

namespace qv::sync {
namespace {

using namespace std::chrono_literals;

constexpr auto maintenance_period = 30s;
constexpr auto heartbeat_timeout = 60s;
constexpr auto metric_lifetime = std::chrono::days(7);

}  // namespace

void sweep_offline_servers(Storage& storage, Time at) {
    const auto timed_out = [&](const GameServer& server) {
        return server.status == "online" && server.last_seen &&
               *server.last_seen < at - heartbeat_timeout;
    };
    for (const GameServer& listed : storage.get_servers()) {
        if (!timed_out(listed)) continue;
        bool marked = false;
        storage.change_server(listed.id, [&](GameServer& server) {
            marked = timed_out(server);  // a heartbeat may have arrived since the listing
            if (!marked) return;
            server.status = "offline";
            server.current_map.reset();
            server.player_count = server.max_clients = 0;
        });
        if (marked) {
            log::warn("Server heartbeat timeout, marking offline",
                      {{"server_id", listed.id}, {"name", listed.name}});
        }
    }
}

void purge_expired(Master& master, Time at) {
    master.hub_action_logs.purge(at);
    master.storage.prune_host_metrics(at - metric_lifetime);
}

std::jthread start_maintenance(Master& master) {
    return start_thread("maintenance", [&master](const std::stop_token& stop) {
        run_every("master maintenance", maintenance_period, maintenance_period, stop, [&] {
            sweep_offline_servers(master.storage, now());
            purge_expired(master, now());
        });
    });
}

}  // namespace qv::sync
