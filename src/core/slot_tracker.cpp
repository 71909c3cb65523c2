#include "core/slot_tracker.h"

#include <utility>

namespace qv {
namespace {

// Longer than the log reader needs to see a ClientDisconnect, shorter than the poll period.
constexpr std::chrono::seconds kick_confirmation_time{3};

std::int64_t slot_of(const Client& player) {
    return slot_number(player.cid.value_or("")).value_or(-1);
}

}  // namespace

bool is_other_player(const Client& player, const std::string& guid,
                     const std::optional<std::string>& ip) {
    const bool guid_differs = !player.guid.empty() && !guid.empty() && guid != player.guid;
    return guid_differs || (ip && player.ip && ip != player.ip);
}

std::uint64_t SlotTracker::advance() {
    const std::lock_guard lock(mutex_);
    return ++position_;
}

void SlotTracker::map_started() {
    const std::lock_guard lock(mutex_);
    map_started_at_ = position_;
}

void SlotTracker::connected(std::int64_t number) {
    const std::lock_guard lock(mutex_);
    Slot& slot = slots_[number];
    // A map start reconnects every player once. Whether it is the same one shows in the userinfo.
    const bool follows_map_start = slot.connected_at < map_started_at_;
    if (!follows_map_start) slot.vacated_at = position_;
    slot.connected_at = position_;
    slot.is_reported = true;
    forget_userinfo(slot);
}

void SlotTracker::userinfo_logged(std::int64_t number, std::string guid,
                                  std::optional<std::string> ip, bool is_invalid) {
    const std::lock_guard lock(mutex_);
    logs_guids_ = logs_guids_ || !guid.empty();
    Slot& slot = slots_[number];
    slot.is_reported = true;
    slot.is_invalid = is_invalid;
    if (!slot.guid.empty()) return;
    slot.guid = std::move(guid);
    slot.ip = std::move(ip);
}

void SlotTracker::disconnected(std::int64_t number) {
    const std::lock_guard lock(mutex_);
    Slot& slot = slots_[number];
    slot.vacated_at = position_;
    forget_userinfo(slot);
}

void SlotTracker::forget_userinfo(Slot& slot) {
    slot.is_invalid = false;
    slot.guid.clear();
    slot.ip.reset();
}

void SlotTracker::set_serial(std::int64_t number, std::uint64_t serial) {
    const std::lock_guard lock(mutex_);
    Slot& slot = slots_[number];
    slot.serial = serial;
    slot.kicked_until = {};
}

void SlotTracker::kicked(const Client& player) {
    const std::lock_guard lock(mutex_);
    Slot& slot = slots_[slot_of(player)];
    const bool has_log_events = position_ > 0;
    if (has_log_events && slot.serial == player.serial) {
        slot.kicked_until = Clock::now() + kick_confirmation_time;
    }
}

std::uint64_t SlotTracker::position() const {
    const std::lock_guard lock(mutex_);
    return position_;
}

bool SlotTracker::still_holds(const Client& player) const {
    const std::lock_guard lock(mutex_);
    const auto found = slots_.find(slot_of(player));
    if (found == slots_.end()) return player.serial == 0;
    const Slot& slot = found->second;
    if (slot.serial != player.serial || slot.vacated_at > player.log_position) return false;
    if (Clock::now() < slot.kicked_until) return false;
    return slot.connected_at <= player.log_position || !is_other_player(player, slot.guid, slot.ip);
}

bool SlotTracker::allows_dumpuser(const Client& player) const {
    const std::lock_guard lock(mutex_);
    const auto found = slots_.find(slot_of(player));
    const Slot slot = found == slots_.end() ? Slot() : found->second;
    if (!logs_guids_) return !slot.is_invalid;
    return player.serial != 0 && player.guid.empty() && !slot.is_reported;
}

bool SlotTracker::has_invalid_userinfo(std::string_view cid) const {
    const std::lock_guard lock(mutex_);
    const auto slot = slots_.find(slot_number(cid).value_or(-1));
    return slot != slots_.end() && slot->second.is_invalid;
}

std::optional<std::string> SlotTracker::logged_guid(std::string_view cid,
                                                    const std::optional<std::string>& ip) const {
    const std::lock_guard lock(mutex_);
    const auto slot = slots_.find(slot_number(cid).value_or(-1));
    if (slot == slots_.end() || slot->second.ip != ip) return std::nullopt;
    return slot->second.guid;
}

}  // namespace qv
