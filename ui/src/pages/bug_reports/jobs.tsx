import { useQuery } from '@tanstack/react-query';
import { Link } from 'wouter';

import { api } from '../../api/client';
import { useGet, useIsMaster } from '../../api/queries';
import { ConfirmButton } from '../../components/confirm';
import { Time } from '../../components/format';
import { Output } from '../../components/output';
import { Facts, Page, Panel } from '../../components/page';
import { Pager, usePaging } from '../../components/paging';
import { Badge, Empty, Notice, Query, type Tone } from '../../components/states';
import { Table } from '../../components/table';

export interface Job {
  id: number;
  bug_report_id: number;
  model: string;
  status: string;
  branch_name: string;
  git_commit: string | null;
  log: string;
  error: string | null;
  created_at: string;
  finished_at: string | null;
}

const finalTones: Record<string, Tone> = {
  success: 'success',
  failed: 'danger',
  cancelled: 'neutral',
};

function isActive(job?: Job): boolean {
  return ['queued', 'running', 'testing', 'deploying'].includes(job?.status ?? '');
}

function JobStatus({ job }: { job: Job }) {
  return (
    <Badge tone={finalTones[job.status] ?? 'info'}>
      {isActive(job) && <span className="spinner" />}{' '}
      {job.status.replace(/^./, (letter) => letter.toUpperCase())}
    </Badge>
  );
}

export function JobTable({ jobs }: { jobs: Job[] }) {
  const isMaster = useIsMaster();
  return (
    <Table
      label="Fix jobs"
      stacked
      rows={jobs}
      rowKey={(job) => job.id}
      empty={
        isMaster
          ? 'No fix job has run. Approving a report starts one, if [aibug] is enabled in the configuration file.'
          : 'Fix jobs run only on a master.'
      }
      columns={[
        {
          header: 'Job',
          kind: 'main',
          cell: ({ id, bug_report_id }) => (
            <div className="entry">
              <Link to={`~/bug-reports/jobs/${id}`}>Fix job {id}</Link>
              <small>for bug report {bug_report_id}</small>
            </div>
          ),
        },
        { header: 'Status', cell: (job) => <JobStatus job={job} /> },
        { header: 'Model', kind: 'detail', cell: (job) => job.model },
        {
          header: 'Started',
          kind: 'detail',
          cell: (job) => <Time value={job.created_at} relative />,
        },
      ]}
    />
  );
}

export function JobList() {
  const paging = usePaging();
  const { limit, offset } = paging;
  const query = useGet<{ jobs: Job[] }>(
    '/bug-jobs',
    { limit: limit + 1, offset },
    { keepPrevious: true, refetchInterval: 10_000 },
  );
  return (
    <Panel>
      <Query query={query}>
        {({ jobs }) => (
          <>
            <JobTable jobs={jobs.slice(0, limit)} />
            <Pager paging={paging} hasMore={jobs.length > limit} />
          </>
        )}
      </Query>
    </Panel>
  );
}

export function JobPage({ id }: { id: number }) {
  const query = useQuery({
    queryKey: ['bug-job', id],
    queryFn: async () => (await api.get<{ job: Job }>(`/bug-jobs/${id}`)).job,
    refetchInterval: ({ state }) => isActive(state.data) && 1_500,
  });
  const job = query.data;

  return (
    <Page
      title={`Fix job ${id}`}
      back={
        job
          ? { to: `/reports/${job.bug_report_id}`, label: `Bug report ${job.bug_report_id}` }
          : { to: '/jobs', label: 'Fix jobs' }
      }
      subtitle={job && <JobStatus job={job} />}
      actions={
        isActive(job) && (
          <ConfirmButton
            danger
            label="Cancel job"
            title={`Cancel fix job ${id}?`}
            confirmLabel="Cancel job"
            onConfirm={() => api.post(`/bug-jobs/${id}/cancel`)}
          >
            The job’s unfinished work is lost. What it has already pushed or published stays.
          </ConfirmButton>
        )
      }
    >
      <Query query={query}>
        {(job) => (
          <>
            {job.error && (
              <Notice tone={job.status === 'failed' ? 'danger' : 'info'}>{job.error}</Notice>
            )}
            <Panel>
              <Facts
                items={{
                  Model: job.model,
                  Branch: <code>{job.branch_name}</code>,
                  Commit: job.git_commit && <code>{job.git_commit}</code>,
                  Started: <Time value={job.created_at} />,
                  Finished: job.finished_at && <Time value={job.finished_at} />,
                }}
              />
            </Panel>
            <Panel title="Log">
              {job.log ? (
                <Output label="Job log" text={job.log} />
              ) : (
                <Empty>The job has written nothing yet.</Empty>
              )}
            </Panel>
          </>
        )}
      </Query>
    </Page>
  );
}
