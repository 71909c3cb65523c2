#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <set>
#include <utility>

namespace qv::web {

// Bounds the requests that hold a worker while they wait for another process: those for one peer,
// and all of them together. Thread-safe.
class WaitLimiter {
public:
    enum class PeerKind { Bot, Hub, GameServer, UpdateServer };
    using Peer = std::pair<PeerKind, std::int64_t>;

    // A request is refused when that many are waiting already, whatever limits they came with.
    struct Limits {
        std::size_t per_peer;
        std::size_t total;
    };
    // Each leaves room for the next: other accounts cannot lock an administrator out, and queries
    // cannot hold up a kick or a ban. The listener has 256 workers.
    static constexpr Limits for_users = {16, 64};
    static constexpr Limits for_admins = {32, 96};
    static constexpr Limits for_commands = {48, 128};

    // Counts one waiting request while it exists. Must not outlive the limiter.
    class [[nodiscard]] Permit {
    public:
        // Throws sync::NoAnswer at a limit.
        Permit(WaitLimiter& limiter, Peer peer, Limits limits);
        ~Permit();
        Permit(const Permit&) = delete;
        Permit& operator=(const Permit&) = delete;

    private:
        WaitLimiter& limiter_;
        std::multiset<Peer>::iterator entry_;
    };

private:
    std::mutex mutex_;
    std::multiset<Peer> waiting_;
};

struct Call;

// Hold one of these for as long as a request waits for the peer; its limits follow the caller's
// role. They throw sync::NoAnswer, which is answered with 504.
WaitLimiter::Permit wait_permit(const Call& call, WaitLimiter::Peer peer);
WaitLimiter::Permit bot_wait_permit(const Call& call, std::int64_t server_id);
WaitLimiter::Permit hub_wait_permit(const Call& call, std::int64_t hub_id);
// For this process's own game server, on the routes that every account may call.
WaitLimiter::Permit rcon_wait_permit(const Call& call);

}  // namespace qv::web
