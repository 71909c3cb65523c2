import { useMemo } from 'react';

import { useGet } from '../../api/queries';
import { Chart } from '../../components/chart';
import { formatBytes, formatCount } from '../../components/format';
import { Facts, Panel } from '../../components/page';
import { useUrlParams } from '../../components/paging';
import { Empty, Query } from '../../components/states';

export interface HostInfo {
  hostname: string;
  os: string;
  kernel: string;
  cpu_model: string;
  cpu_cores: number;
  total_ram_bytes: number;
  disk_total_bytes: number;
  public_ip: string | null;
  external_ip: string | null;
}

export interface Sample {
  ts: string;
  cpu_pct: number;
  mem_pct: number;
  disk_pct: number;
  load1: number;
  uptime_s: number;
}

const ranges = [
  { key: '1h', label: 'Last hour', span: 3_600 },
  { key: '6h', label: 'Last 6 hours', span: 6 * 3_600 },
  { key: '24h', label: 'Last 24 hours', span: 86_400 },
  { key: '7d', label: 'Last 7 days', span: 7 * 86_400 },
];

const maximumPoints = 360;
const longestInterval = 150; // seconds between samples; more is drawn as a gap

// Averages the samples over equal periods. An empty period between two samples marks a gap.
function toSeries(samples: Sample[], span: number) {
  const period = span / maximumPoints;
  const periods: { time: number; samples: Sample[] }[] = [];
  for (const sample of samples) {
    const time = Math.floor(Date.parse(sample.ts) / 1000 / period) * period;
    const last = periods.at(-1);
    if (last && time - last.time > Math.max(period, longestInterval)) {
      periods.push({ time: last.time + period, samples: [] });
    }
    if (last?.time === time) last.samples.push(sample);
    else periods.push({ time, samples: [sample] });
  }

  const averages = (key: Exclude<keyof Sample, 'ts'>, digits: number) =>
    periods.map(({ samples }) => {
      const sum = samples.reduce((total, sample) => total + sample[key], 0);
      return samples.length > 0 ? Number((sum / samples.length).toFixed(digits)) : null;
    });
  return {
    times: periods.map(({ time }) => time),
    cpu: averages('cpu_pct', 0),
    memory: averages('mem_pct', 0),
    disk: averages('disk_pct', 0),
    load: averages('load1', 2),
  };
}

function Charts({ samples, span, cores }: { samples: Sample[]; span: number; cores: number }) {
  const { times, cpu, memory, disk, load } = useMemo(
    () => toSeries(samples, span),
    [samples, span],
  );
  if (times.length === 0) return <Empty>The hub reported nothing in this period.</Empty>;
  const percent = { times, span, unit: ' %', ceiling: 100 };
  return (
    <div className="charts">
      <Chart title="Processor" values={cpu} {...percent} />
      <Chart title="Load average" values={load} times={times} span={span} ceiling={cores} />
      <Chart title="Memory" values={memory} {...percent} />
      <Chart title="Disk" values={disk} {...percent} />
    </div>
  );
}

function formatUptime(seconds: number): string {
  if (seconds >= 2 * 86_400) return formatCount(Math.floor(seconds / 86_400), 'day');
  if (seconds >= 2 * 3_600) return formatCount(Math.floor(seconds / 3_600), 'hour');
  return formatCount(Math.floor(seconds / 60), 'minute');
}

export function Host({ hubId, info }: { hubId: number; info: HostInfo | null }) {
  const [params, update] = useUrlParams();
  const { key, span } = ranges.find((range) => range.key === params.get('range')) ?? ranges[0];
  const metrics = useGet<Sample[]>(
    `/hubs/${hubId}/metrics`,
    { range: key },
    { refetchInterval: (span / maximumPoints) * 1000, keepPrevious: true },
  );
  const latest = metrics.data?.at(-1);

  return (
    <>
      <Panel
        title="Load"
        actions={
          <select
            className="filter"
            aria-label="Period"
            value={key}
            onChange={({ target }) => update({ range: target.value })}
          >
            {ranges.map(({ key, label }) => (
              <option key={key} value={key}>
                {label}
              </option>
            ))}
          </select>
        }
      >
        <Query query={metrics}>
          {(samples) => <Charts samples={samples} span={span} cores={info?.cpu_cores || 1} />}
        </Query>
      </Panel>
      <Panel title="Host">
        {info ? (
          <Facts
            items={{
              Name: info.hostname,
              Address: info.external_ip ?? info.public_ip,
              System: `${info.os}, kernel ${info.kernel}`,
              Processor: `${info.cpu_model} (${formatCount(info.cpu_cores, 'core')})`,
              Memory: formatBytes(info.total_ram_bytes),
              Disk: formatBytes(info.disk_total_bytes),
              Uptime: latest && formatUptime(latest.uptime_s),
            }}
          />
        ) : (
          <Empty>The hub has not described its host yet. It does so when it starts.</Empty>
        )}
      </Panel>
    </>
  );
}
