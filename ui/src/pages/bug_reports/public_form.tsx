import { useState } from 'react';
import { Link } from 'wouter';

import { api } from '../../api/client';
import { useUser } from '../../api/session';
import { Button } from '../../components/button';
import { TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { CenteredPage } from '../../components/page';
import { Notice } from '../../components/states';
import { ReportFields } from './report';

const blank = { title: '', description: '', steps: '', severity: 'normal', reporter_email: '' };

export default function PublicForm() {
  const [reportId, setReportId] = useState<number | null>(null);
  const isSignedIn = useUser() !== null;
  return (
    <CenteredPage title="Report a bug" wide>
      {reportId === null ? (
        <Form
          values={blank}
          onSubmit={(body) => api.post<{ id: number }>('/bug-reports', body)}
          onDone={({ id }) => setReportId(id)}
          submitLabel="Send report"
        >
          <ReportFields />
          <TextField
            name="reporter_email"
            label="Your email address"
            hint="Optional, for questions. Only administrators see it, and your IP address."
            type="email"
            autoComplete="email"
            maxLength={200}
          />
        </Form>
      ) : (
        <Notice
          tone="success"
          action={<Button onClick={() => setReportId(null)}>Report another bug</Button>}
        >
          Thank you. Your report has the number {reportId}.
        </Notice>
      )}
      {isSignedIn && <Link to="~/">Back to Quorvane</Link>}
    </CenteredPage>
  );
}
