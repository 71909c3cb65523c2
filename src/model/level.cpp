#include "model/level.h"

#include <bit>

namespace qv {

namespace {

constexpr std::uint32_t last_plain_bit = 60;
constexpr std::uint64_t super_admin_bit = std::uint64_t{1} << 61;
constexpr std::uint64_t owner_bit = std::uint64_t{1} << 62;

}  // namespace

std::uint32_t level_of_bits(std::uint64_t group_bits) {
    if (group_bits >= owner_bit) return level::owner;
    if (group_bits >= super_admin_bit) return level::super_admin;
    return group_bits == 0 ? 0 : std::bit_width(group_bits) - 1;
}

std::uint64_t bits_of_level(std::uint32_t level) {
    if (level >= level::owner) return owner_bit;
    if (level >= level::super_admin) return super_admin_bit;
    if (level == 0) return 0;
    return std::uint64_t{1} << (level < last_plain_bit ? level : last_plain_bit);
}

}  // namespace qv
