#include "sync/client/master_link.h"

namespace qv::sync {

MasterLink::MasterLink(const ClientSection& settings, std::chrono::milliseconds timeout)
    : MasterHttp(settings.master_url, {settings.tls_cert, settings.tls_key, settings.ca_cert},
                 timeout) {}

std::optional<Connection> MasterLink::connection() const {
    const auto state = server_id_.get();
    if (!state.value) return std::nullopt;
    return Connection{*state.value, state.version};
}

std::optional<Connection> MasterLink::wait_for_connection(const std::stop_token& stop) const {
    while (!stop.stop_requested()) {
        const auto state = server_id_.get();
        if (state.value) return Connection{*state.value, state.version};
        server_id_.newer_than(state.version, std::chrono::nanoseconds::max(), stop);
    }
    return std::nullopt;
}

bool MasterLink::stays_connected(const Connection& connection, std::chrono::nanoseconds wait,
                                 const std::stop_token& stop) const {
    return !server_id_.newer_than(connection.serial, wait, stop) && !stop.stop_requested();
}

Connection MasterLink::set_connected(std::int64_t server_id) {
    const std::lock_guard lock(transition_);
    server_id_.set(server_id);
    return {server_id, server_id_.get().version};
}

void MasterLink::set_lost(const Connection& connection) {
    const std::lock_guard lock(transition_);
    if (server_id_.get().version == connection.serial) server_id_.set(std::nullopt);
}

}  // namespace qv::sync
