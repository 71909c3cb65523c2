import type { Group } from './types';

// The conversion between admin levels and `group_bits`, as in src/model/level.h: bits 0 to 60 stand
// for their own number, bit 61 for level 80, and bits 62 and 63 for level 100.

export function levelOfBits(bits: bigint): number {
  const highest = bits.toString(2).length - 1;
  if (highest >= 62) return 100;
  return highest === 61 ? 80 : highest;
}

export function bitsOfLevel(level: number): bigint {
  if (level >= 100) return 1n << 62n;
  if (level >= 80) return 1n << 61n;
  return level === 0 ? 0n : 1n << BigInt(Math.min(level, 60));
}

// The highest group that the level reaches. `groups` is sorted by level, as the API returns it.
export function groupOfLevel(groups: Group[], level: number): Group | undefined {
  return groups.filter((group) => group.level <= level).at(-1);
}
