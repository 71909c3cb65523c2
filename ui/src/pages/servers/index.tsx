import { Route, Switch } from 'wouter';

import { useIsAdmin } from '../../api/session';
import { PageById } from '../../components/page_by_id';
import { QuickConnect } from './quick_connect';
import { ServerList } from './server_list';
import { ServerPage } from './server_page';

export default function ServersArea() {
  const isAdmin = useIsAdmin();
  return (
    <Switch>
      <Route path="/" component={ServerList} />
      {isAdmin && (
        <Route path="/connect">
          <QuickConnect kind="client" />
        </Route>
      )}
      <Route path="/:id" nest>
        <PageById page={ServerPage} />
      </Route>
    </Switch>
  );
}
