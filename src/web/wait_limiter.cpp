#include "web/wait_limiter.h"

#include "sync/master/master.h"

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

}  // namespace qv::web
