#pragma once

#include <cstdint>
#include <map>

#include "core/bot_context.h"

namespace qv {

// Identifies one player's connection, from connect to disconnect.
struct Visit {
    std::int64_t slot = 0;
    std::uint64_t serial = 0;  // 0 for an empty slot
    auto operator<=>(const Visit&) const = default;
};

Visit visit_of(const Client& player);
Visit visit_in(const BotContext& bot, std::int64_t slot);

// A plugin's state per connected player. An entry is reset when its slot changes hands, so no
// cleanup on disconnect is needed.
template <class T>
class PerPlayer {
public:
    // Creates the entry if this visit has none.
    T& operator[](const Visit& visit) {
        Entry& entry = entries_[visit.slot];
        if (entry.serial != visit.serial) entry = {visit.serial, T()};
        return entry.value;
    }
    // Null when this visit has no entry.
    T* find(const Visit& visit) {
        const auto entry = entries_.find(visit.slot);
        if (entry == entries_.end() || entry->second.serial != visit.serial) return nullptr;
        return &entry->second.value;
    }
    void erase(std::int64_t slot) { entries_.erase(slot); }
    void clear() { entries_.clear(); }

private:
    struct Entry {
        std::uint64_t serial = 0;
        T value{};
    };
    std::map<std::int64_t, Entry> entries_;
};

}  // namespace qv
