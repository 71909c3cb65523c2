#include "web/wait_limiter.h"

#include "sync/master/master.h"
#include "web/call.h"

namespace qv::web {

WaitLimiter::Permit::Permit(WaitLimiter& limiter, Peer peer, Limits limits) : limiter_(limiter) {
    const std::lock_guard lock(limiter_.mutex_);
    std::multiset<Peer>& waiting = limiter_.waiting_;
    if (waiting.size() >= limits.total || waiting.count(peer) >= limits.per_peer) {
        throw sync::NoAnswer("Not sent: too many requests are already waiting for an answer");
    }
    entry_ = waiting.insert(peer);
}

WaitLimiter::Permit::~Permit() {
    const std::lock_guard lock(limiter_.mutex_);
    limiter_.waiting_.erase(entry_);
}

WaitLimiter::Permit wait_permit(const Call& call, WaitLimiter::Peer peer) {
    return {call.app.waits, peer,
            call.is_admin() ? WaitLimiter::for_admins : WaitLimiter::for_users};
}

WaitLimiter::Permit bot_wait_permit(const Call& call, std::int64_t server_id) {
    return wait_permit(call, {WaitLimiter::PeerKind::Bot, server_id});
}

WaitLimiter::Permit hub_wait_permit(const Call& call, std::int64_t hub_id) {
    return wait_permit(call, {WaitLimiter::PeerKind::Hub, hub_id});
}

WaitLimiter::Permit rcon_wait_permit(const Call& call) {
    return wait_permit(call, {WaitLimiter::PeerKind::GameServer, 0});
}

}  // namespace qv::web
