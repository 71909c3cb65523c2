import { Link, Route, Switch } from 'wouter';

import { Page } from '../../components/page';
import { PageById } from '../../components/page_by_id';
import { Tabs } from '../../components/tabs';
import { JobList, JobPage } from './jobs';
import { ReportList } from './report_list';
import { ReportPage } from './report_page';

export default function BugReportsArea() {
  return (
    <Switch>
      <Route path="/reports/:id">
        <PageById page={ReportPage} />
      </Route>
      <Route path="/jobs/:id">
        <PageById page={JobPage} />
      </Route>
      <Route>
        <Page
          title="Bug reports"
          actions={
            <Link className="button" to="~/report-bug">
              Public form
            </Link>
          }
        >
          <Tabs
            label="Bug reports"
            tabs={[
              { path: '/reports', label: 'Reports', content: <ReportList /> },
              { path: '/jobs', label: 'Fix jobs', content: <JobList /> },
            ]}
          />
        </Page>
      </Route>
    </Switch>
  );
}
