import type { WeaponStats } from '../../api/types';
import { formatNumber } from '../../components/format';
import { Table } from '../../components/table';

export const noStatistics =
  'The database holds no statistics. The bot keeps skill and kills in memory only (see !xlrstats in the game), so only data from an existing database appears here.';

// A horizontal bar that repeats a number of the same row.
export function Bar({ value, maximum }: { value: number; maximum: number }) {
  return <div className="bar" style={{ width: `${(100 * value) / Math.max(maximum, 1)}%` }} />;
}

export function WeaponTable({ weapons }: { weapons: WeaponStats[] }) {
  const mostKills = Math.max(...weapons.map((weapon) => weapon.kills));
  return (
    <Table
      label="Weapons"
      rows={weapons}
      rowKey={(_, index) => index}
      empty={noStatistics}
      columns={[
        {
          header: 'Weapon',
          kind: 'main',
          cell: ({ name, kills }) => (
            <>
              {name.replace(/^(UT_)?MOD_/, '').replaceAll('_', ' ')}
              <Bar value={kills} maximum={mostKills} />
            </>
          ),
        },
        { header: 'Kills', kind: 'number', cell: (weapon) => formatNumber(weapon.kills) },
        { header: 'Deaths', kind: 'number', cell: (weapon) => formatNumber(weapon.deaths) },
      ]}
    />
  );
}
