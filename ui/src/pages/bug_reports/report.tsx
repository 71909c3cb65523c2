import { SelectField, TextAreaField, TextField } from '../../components/fields';
import { Badge, type Tone } from '../../components/states';

export interface Report {
  id: number;
  title: string;
  description: string;
  steps: string;
  severity: string;
  status: string;
  reporter_email: string | null;
  ip_address: string | null;
  admin_notes: string;
  created_at: string;
}

// The values of a status or severity, as the API names them.
type Labels = Record<string, [label: string, tone: Tone]>;

export const severities: Labels = {
  low: ['Low', 'neutral'],
  normal: ['Normal', 'neutral'],
  high: ['High', 'warning'],
  critical: ['Critical', 'danger'],
};

export const reportStatuses: Labels = {
  new: ['New', 'info'],
  triaged: ['Triaged', 'neutral'],
  approved: ['Approved', 'warning'],
  in_progress: ['In progress', 'warning'],
  completed: ['Completed', 'success'],
  failed: ['Failed', 'danger'],
  rejected: ['Rejected', 'neutral'],
};

export function optionsOf(labels: Labels) {
  return Object.entries(labels).map(([value, [label]]) => ({ value, label }));
}

export function LabelBadge({ labels, value }: { labels: Labels; value: string }) {
  const [label, tone] = labels[value] ?? [value, 'neutral'];
  return <Badge tone={tone}>{label}</Badge>;
}

export const longText = { maxLength: 8_000 };

export function ReportFields() {
  return (
    <>
      <TextField name="title" label="Summary" required maxLength={200} />
      <TextAreaField name="description" label="What happened?" {...longText} />
      <TextAreaField name="steps" label="Steps to reproduce it" {...longText} />
      <SelectField name="severity" label="Severity" options={optionsOf(severities)} />
    </>
  );
}
