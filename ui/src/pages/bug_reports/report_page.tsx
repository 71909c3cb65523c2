import { useState } from 'react';
import { useLocation } from 'wouter';

import { api } from '../../api/client';
import { useGet, useIsMaster } from '../../api/queries';
import { Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { SelectField, TextAreaField } from '../../components/fields';
import { Form, FormDialog } from '../../components/form';
import { Time } from '../../components/format';
import { Facts, Page, Panel } from '../../components/page';
import { Notice, Query } from '../../components/states';
import { type Job, JobTable } from './jobs';
import {
  LabelBadge,
  type Report,
  ReportFields,
  longText,
  optionsOf,
  reportStatuses,
  severities,
} from './report';

export function ReportPage({ id }: { id: number }) {
  const query = useGet<{ report: Report; jobs: Job[] }>(`/bug-reports/${id}`, undefined, {
    refetchInterval: 10_000,
  });
  const report = query.data?.report;

  return (
    <Page
      title={`Bug report ${id}`}
      back={{ to: '/reports', label: 'Bug reports' }}
      subtitle={
        report && (
          <>
            <LabelBadge labels={reportStatuses} value={report.status} />
            <span>
              Reported <Time value={report.created_at} relative />
            </span>
          </>
        )
      }
      actions={report && <DeleteReport id={id} />}
    >
      <Query query={query}>
        {({ report, jobs }) => (
          <>
            <div className="columns">
              <Content report={report} />
              <Triage report={report} />
            </div>
            <Jobs reportId={id} jobs={jobs} />
          </>
        )}
      </Query>
    </Page>
  );
}

function Content({ report }: { report: Report }) {
  const [isEditing, setIsEditing] = useState(false);
  const { id, title, description, steps, severity } = report;
  const section = (heading: string, text: string) => (
    <div>
      <h3>{heading}</h3>
      <p className={text ? 'prose' : 'quiet'}>{text || 'Not given.'}</p>
    </div>
  );

  return (
    <Panel title={title} actions={<Button onClick={() => setIsEditing(true)}>Edit</Button>}>
      {section('What happened', description)}
      {section('Steps to reproduce it', steps)}
      <Facts
        items={{
          Severity: <LabelBadge labels={severities} value={severity} />,
          Email: report.reporter_email,
          'IP address': report.ip_address === 'unknown' ? null : report.ip_address,
        }}
      />
      {isEditing && (
        <FormDialog
          title={`Edit bug report ${id}`}
          wide
          values={{ title, description, steps, severity }}
          onSave={(edited) => api.put(`/bug-reports/${id}`, edited)}
          success="The report was saved."
          onClose={() => setIsEditing(false)}
        >
          <ReportFields />
        </FormDialog>
      )}
    </Panel>
  );
}

function Triage({ report: { id, status, admin_notes } }: { report: Report }) {
  return (
    <Panel title="Triage">
      <Form
        values={{ status, admin_notes }}
        onSave={(edited) => api.put(`/bug-reports/${id}`, edited)}
        success="The report was saved."
      >
        <SelectField name="status" label="Status" options={optionsOf(reportStatuses)} />
        <TextAreaField name="admin_notes" label="Notes" {...longText} />
      </Form>
    </Panel>
  );
}

function Jobs({ reportId, jobs }: { reportId: number; jobs: Job[] }) {
  const isMaster = useIsMaster();
  const [, navigate] = useLocation();
  const [isApproving, setIsApproving] = useState(false);
  const models = useGet<{ models: string[]; default: string }>('/ai/models').data;

  return (
    <Panel
      title="Fix jobs"
      actions={
        isMaster && (
          <Button variant="primary" onClick={() => setIsApproving(true)}>
            Approve for a fix
          </Button>
        )
      }
    >
      <JobTable jobs={jobs} />
      {isApproving && (
        <FormDialog
          title="Approve for a fix?"
          values={{ model: models?.default ?? '' }}
          onSubmit={(body) =>
            api.post<{ job_id: number }>(`/bug-reports/${reportId}/approve`, body)
          }
          submitLabel="Start fix job"
          transient
          onDone={({ job_id }) => navigate(`/jobs/${job_id}`)}
          onClose={() => setIsApproving(false)}
        >
          <Notice tone="warning">
            An AI agent gets this report as its task and can run commands on the master. If the
            tests pass, its change is pushed and published. Anyone can write a report: read all of
            it first.
          </Notice>
          <SelectField name="model" label="Model" options={models?.models ?? []} />
        </FormDialog>
      )}
    </Panel>
  );
}

function DeleteReport({ id }: { id: number }) {
  const [, navigate] = useLocation();
  return (
    <ConfirmButton
      danger
      label="Delete report"
      title={`Delete bug report ${id}?`}
      confirmLabel="Delete report"
      onConfirm={() => api.delete(`/bug-reports/${id}`)}
      success="The report was deleted."
      onDone={() => navigate('/reports')}
    >
      The report, its notes, and its fix jobs with their logs are deleted.
    </ConfirmButton>
  );
}
