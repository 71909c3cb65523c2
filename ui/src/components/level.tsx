import { groupOfLevel, levelOfBits } from '../api/levels';
import { useGroups } from '../api/queries';

// The admin group that the bits stand for, such as "Moderator (20)".
export function Level({ bits }: { bits: bigint }) {
  const level = levelOfBits(bits);
  const group = groupOfLevel(useGroups(), level);
  return (
    <span className={level === 0 ? 'quiet' : undefined}>
      {group?.name ?? 'Level'} {level > 0 && <span className="quiet">({level})</span>}
    </span>
  );
}
