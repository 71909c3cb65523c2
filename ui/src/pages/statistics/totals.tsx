import { useGet } from '../../api/queries';
import { formatNumber } from '../../components/format';
import { Facts } from '../../components/page';

interface Summary {
  total_clients: number;
  total_warnings: number;
  total_tempbans: number;
  total_bans: number;
}

// The dashboard figures. Penalties are counted while they are active.
export function Totals() {
  const summary = useGet<Summary>('/stats/summary', {}, { refetchInterval: 60_000 }).data;
  const figure = (value?: number) => (value === undefined ? '–' : formatNumber(value));
  return (
    <Facts
      figures
      items={{
        'Known players': figure(summary?.total_clients),
        Warnings: figure(summary?.total_warnings),
        'Temporary bans': figure(summary?.total_tempbans),
        'Permanent bans': figure(summary?.total_bans),
      }}
    />
  );
}
