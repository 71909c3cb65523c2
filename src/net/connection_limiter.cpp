#include "net/connection_limiter.h"

#include <utility>
#include <vector>

namespace qv::net {
namespace {

// Sockets allowed beyond the limit while they are being started or closed.
constexpr std::size_t transition_allowance = 16;

}  // namespace

std::unique_ptr<ConnectionLimiter::Slot> ConnectionLimiter::reserve() {
    if (slot_count_ >= limits_.connections + transition_allowance) return nullptr;
    return std::make_unique<Slot>(shared_from_this());
}

ConnectionLimiter::Slot* ConnectionLimiter::choose_victim(std::size_t Usage::*resource) const {
    Slot* victim = nullptr;
    std::size_t highest = 0;
    Clock::time_point oldest;
    for (Slot* slot : admitted_) {
        const Clock::time_point since = slot->waiting_since_;
        if (since == Clock::time_point::max()) continue;
        if (resource == &Usage::buffered_bytes && slot->buffered_bytes_ == 0) continue;
        const std::size_t used = slot->usage_->second.*resource;
        if (used > highest || (used == highest && since < oldest)) {
            victim = slot;
            highest = used;
            oldest = since;
        }
    }
    return victim;
}

void ConnectionLimiter::remove(Slot& slot) {
    for (Usage* usage : {&slot.usage_->second, &total_}) {
        --usage->connections;
        usage->buffered_bytes -= slot.buffered_bytes_;
    }
    if (slot.usage_->second.connections == 0) usage_.erase(slot.usage_);
    admitted_.erase(slot.position_);
    slot.is_admitted_ = false;
}

void ConnectionLimiter::evict_excess(std::unique_lock<std::mutex> lock) {
    std::vector<std::function<void()>> evictions;
    for (const auto& [resource, limit] :
         {std::pair(&Usage::connections, limits_.connections),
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
}

ConnectionLimiter::Slot::~Slot() {
    const std::lock_guard lock(limiter_->mutex_);
    if (is_admitted_) limiter_->remove(*this);
    --limiter_->slot_count_;
}

void ConnectionLimiter::Slot::admit(const std::string& address, std::function<void()> evict) {
    std::unique_lock lock(limiter_->mutex_);
    evict_ = std::move(evict);
    usage_ = limiter_->usage_.try_emplace(address).first;
    position_ = limiter_->admitted_.insert(limiter_->admitted_.end(), this);
    is_admitted_ = true;
    ++usage_->second.connections;
    ++limiter_->total_.connections;
    limiter_->evict_excess(std::move(lock));
}

void ConnectionLimiter::Slot::set_buffered_bytes(std::size_t bytes) {
    std::unique_lock lock(limiter_->mutex_);
    if (!is_admitted_) return;
    for (Usage* usage : {&usage_->second, &limiter_->total_}) {
        usage->buffered_bytes = usage->buffered_bytes - buffered_bytes_ + bytes;
    }
    buffered_bytes_ = bytes;
    limiter_->evict_excess(std::move(lock));
}

}  // namespace qv::net
