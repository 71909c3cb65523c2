#pragma once

#include <cstdint>

namespace qv {

// A player's admin level is the highest set bit of his group bits. Bits 0 to 60 stand for their own
// number, bit 61 for level 80, bits 62 and 63 for level 100.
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
