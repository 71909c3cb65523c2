#pragma once

#include <cstdint>
#include <map>

#include "core/bot_context.h"

namespace qv {

// One player from his connecting to his leaving. Who takes over the slot is somebody else.
struct Visit {
    std::int64_t slot = 0;
    std::uint64_t serial = 0;  // 0 while nobody is known to be in the slot
    auto operator<=>(const Visit&) const = default;
};

Visit visit_of(const Client& player);
Visit visit_in(const BotContext& bot, std::int64_t slot);

// What a plugin remembers of each player for as long as he stays. Nobody has to clear up when he
// leaves.
template <class T>
class PerPlayer {
public:
    // Made when there is none of this visit yet.
    T& operator[](const Visit& visit) {
        Entry& entry = entries_[visit.slot];
        if (entry.serial != visit.serial) entry = {visit.serial, T()};
        return entry.value;
    }
    // Null when nothing is remembered.
    T* find(const Visit& visit) {
        const auto entry = entries_.find(visit.slot);
        if (entry == entries_.end() || entry->second.serial != visit.serial) return nullptr;
        return &entry->second.value;
    }
    void forget(std::int64_t slot) { entries_.erase(slot); }
    void clear() { entries_.clear(); }

private:
    struct Entry {
        std::uint64_t serial = 0;
        T value{};
    };
    std::map<std::int64_t, Entry> entries_;
};

}  // namespace qv
