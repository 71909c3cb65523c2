#pragma once

#include <cstdint>

namespace qv {

// A player's admin level is given by the highest set group bit: bits 0 to 60 map to their own
// number, bit 61 to level 80, and bits 62 and 63 to level 100.
std::uint32_t level_of_bits(std::uint64_t group_bits);
// The group bits of a level: a level without a bit of its own takes the next lower one, and level 0
// has none.
std::uint64_t bits_of_level(std::uint32_t level);

namespace level {
inline constexpr std::uint32_t guest = 0;
inline constexpr std::uint32_t user = 1;
inline constexpr std::uint32_t regular = 2;
inline constexpr std::uint32_t moderator = 20;
inline constexpr std::uint32_t admin = 40;
inline constexpr std::uint32_t senior_admin = 60;
inline constexpr std::uint32_t super_admin = 80;
inline constexpr std::uint32_t owner = 100;
}  // namespace level

}  // namespace qv
