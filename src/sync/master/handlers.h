#pragma once

#include <algorithm>
#include <concepts>
#include <limits>
#include <mutex>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "net/reading.h"
#include "sync/master/identity.h"
#include "sync/master/internal_api.h"
#include "sync/master/master.h"

// The handlers of the internal API and what they share. Private to this module.
namespace qv::sync::internal {

using net::Response;

// One request of a bot or hub. A Forbidden that leaves the handler is answered with 403, and a
// StorageError with 500, both without a body.
struct Call {
    Master& master;
    const InternalApiOptions& options;
    std::mutex& registration_mutex;  // makes the lookup and insert of the caller's row one step
    const net::Request& request;
    net::PathValues path;

    Storage& storage() const { return master.storage; }

    template <class T>
    T body() const {
        return net::read_body<T>(request);
    }

    // The body's first fields. A body that holds lists or Json values takes many times its size
    // when parsed, so its sender is authorized from these before body() is called.
    template <class Head>
    Head body_head() const {
        return net::read_body_head<Head>(request);
    }

    // Throw Forbidden unless the id is the caller's own or has no row.
    std::optional<GameServer> authorize_server(Storage::Id id) const {
        return sync::authorize_server(storage(), id, request.certificate);
    }
    std::optional<Hub> authorize_hub(Storage::Id id) const {
        return sync::authorize_hub(storage(), id, request.certificate);
    }

    void require_own_fingerprint(std::string_view stated) const {
        if (stated != request.certificate) {
            forbid(request.certificate, "the registration states another fingerprint");
        }
    }
};

inline Response empty(int status = 200) {
    return {status, {}, {}};
}

template <class T>
Response json(const T& value) {
    return {200, "application/json", record::to_json(value)};
}

// Runs a store operation. A StorageError is logged at ERROR with the message and becomes
// RequestError 500.
void fail_on_store_error(std::string_view message, const std::function<void()>& operation);

// For the routes that answer a row that cannot be read like a missing one.
template <class Read>
auto absent_on_store_error(Read read) -> decltype(read()) {
    try {
        return read();
    } catch (const StorageError& error) {
        log::warn("Failed to read the caller's record", {{"error", error.what()}});
        return std::nullopt;
    }
}

// The store's integers are signed.
template <std::unsigned_integral N>
std::make_signed_t<N> clamp_to_signed(N number) {
    using Signed = std::make_signed_t<N>;
    return static_cast<Signed>(
        std::min(number, static_cast<N>(std::numeric_limits<Signed>::max())));
}

// A negative integer in the store reads as a huge unsigned one; this makes it 0.
inline std::uint64_t non_negative(std::uint64_t stored) {
    return std::in_range<std::int64_t>(stored) ? stored : 0;
}

inline bool is_known_address(std::string_view address) {
    return !address.empty() && address != "0.0.0.0";
}

// bot_handlers.cpp
Response handle_register(const Call& call);
Response handle_heartbeat(const Call& call);
Response handle_get_config(const Call& call);
Response handle_put_config(const Call& call);
Response handle_get_global_bans(const Call& call);
Response handle_poll_requests(const Call& call);
Response handle_client_response(const Call& call);
Response handle_events(const Call& call);
Response handle_penalty_sync(const Call& call);
Response handle_player_sync(const Call& call);

// bot_websocket.cpp
Response handle_ws(const Call& call);

// hub_handlers.cpp
Response handle_hub_register(const Call& call);
Response handle_hub_heartbeat(const Call& call);
Response handle_poll_hub_actions(const Call& call);
Response handle_hub_response(const Call& call);
Response handle_hub_progress(const Call& call);

// mint_handler.cpp
Response handle_mint_client_cert(const Call& call);

}  // namespace qv::sync::internal
