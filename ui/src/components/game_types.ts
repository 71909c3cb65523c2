// The values of g_gametype.
export const gameTypes: Record<string, string> = {
  0: 'Free For All',
  1: 'Last Man Standing',
  3: 'Team Deathmatch',
  4: 'Team Survivor',
  5: 'Follow the Leader',
  6: 'Capture and Hold',
  7: 'Capture the Flag',
  8: 'Bomb',
  9: 'Jump',
  10: 'Freeze Tag',
  11: 'Gun Game',
};

export function gameTypeName(gameType: string): string {
  return gameTypes[gameType] ?? gameType;
}
