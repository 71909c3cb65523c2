#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace qv {

// The rights that a master grants on this server. They are never stored with the players.
struct FleetRights {
    std::map<std::string, std::uint64_t> group_bits = {};  // by GUID

    std::uint64_t bits_of(const std::string& guid) const {
        const auto entry = group_bits.find(guid);
        return entry == group_bits.end() ? 0 : entry->second;
    }
};

}  // namespace qv
