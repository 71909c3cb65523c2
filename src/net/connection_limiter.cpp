#include "net/connection_limiter.h"

#include <utility>
#include <vector>

namespace qv::net {
namespace {

// Sockets allowed beyond the limit while they are being started or closed.
constexpr std::size_t transition_allowance = 16;
// Sockets that are accepted but not admitted yet. Without this limit, the loops would start a whole
// burst of handshakes before they get to the evictions.
constexpr std::size_t starting_limit = 32;

}  // namespace

std::unique_ptr<ConnectionLimiter::Slot> ConnectionLimiter::reserve() {
    if (slot_count_ >= limits_.connections + transition_allowance) return nullptr;
    if (starting_count_ >= starting_limit) return nullptr;
    return std::make_unique<Slot>(shared_from_this());
}

ConnectionLimiter::Slot* ConnectionLimiter::choose_victim(Resource resource) const {
    Slot* victim = nullptr;
    std::size_t highest = 0;
    Clock::time_point oldest;
    for (Slot* slot : admitted_) {
        const Clock::time_point since = slot->waiting_since_;
        if (since == Clock::time_point::max() || slot->own_.*resource == 0) continue;
        const std::size_t used = slot->usage_->second.*resource;
        if (used > highest || (used == highest && since < oldest)) {
            victim = slot;
            highest = used;
            oldest = since;
        }
    }
    return victim;
}

void ConnectionLimiter::set_usage(Slot& slot, Resource resource, std::size_t amount) {
    const std::size_t before = std::exchange(slot.own_.*resource, amount);
    for (Usage* usage : {&slot.usage_->second, &total_}) {
        usage->*resource = usage->*resource - before + amount;
    }
}

void ConnectionLimiter::remove(Slot& slot) {
    for (const auto resource : {&Usage::connections, &Usage::handshakes, &Usage::buffered_bytes}) {
        set_usage(slot, resource, 0);
    }
    if (slot.usage_->second.connections == 0) usage_.erase(slot.usage_);
    admitted_.erase(slot.position_);
    slot.is_admitted_ = false;
}

void ConnectionLimiter::evict_excess(std::unique_lock<std::mutex> lock) {
    std::vector<std::function<void()>> evictions;
    for (const auto& [resource, limit] :
         {std::pair(&Usage::connections, limits_.connections),
          std::pair(&Usage::handshakes, limits_.handshakes),
          std::pair(&Usage::buffered_bytes, limits_.buffered_bytes)}) {
        while (total_.*resource > limit) {
            Slot* const victim = choose_victim(resource);
            if (victim == nullptr) break;
            evictions.push_back(std::move(victim->evict_));
            remove(*victim);
        }
    }
    lock.unlock();
    for (const auto& evict : evictions) evict();
}

ConnectionLimiter::Slot::Slot(std::shared_ptr<ConnectionLimiter> limiter)
    : limiter_(std::move(limiter)) {
    ++limiter_->slot_count_;
    ++limiter_->starting_count_;
}

ConnectionLimiter::Slot::~Slot() {
    const std::lock_guard lock(limiter_->mutex_);
    if (is_admitted_) limiter_->remove(*this);
    if (is_starting_) --limiter_->starting_count_;
    --limiter_->slot_count_;
}

void ConnectionLimiter::Slot::admit(const std::string& address, std::function<void()> evict) {
    std::unique_lock lock(limiter_->mutex_);
    evict_ = std::move(evict);
    usage_ = limiter_->usage_.try_emplace(address).first;
    position_ = limiter_->admitted_.insert(limiter_->admitted_.end(), this);
    is_admitted_ = true;
    is_starting_ = false;
    --limiter_->starting_count_;
    limiter_->set_usage(*this, &Usage::connections, 1);
    limiter_->evict_excess(std::move(lock));
}

void ConnectionLimiter::Slot::set_evict(std::function<void()> evict) {
    std::unique_lock lock(limiter_->mutex_);
    if (is_admitted_) {
        evict_ = std::move(evict);
        return;
    }
    lock.unlock();
    evict();
}

void ConnectionLimiter::Slot::use(Resource resource, std::size_t amount) {
    std::unique_lock lock(limiter_->mutex_);
    if (!is_admitted_) return;
    limiter_->set_usage(*this, resource, amount);
    limiter_->evict_excess(std::move(lock));
}

}  // namespace qv::net
