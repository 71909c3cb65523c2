import { Route, Switch } from 'wouter';

import { PageById } from '../../components/page_by_id';
import { QuickConnect } from '../servers/quick_connect';
import { HubList } from './hub_list';
import { HubPage } from './hub_page';

export default function HubsArea() {
  return (
    <Switch>
      <Route path="/" component={HubList} />
      <Route path="/connect">
        <QuickConnect kind="hub" />
      </Route>
      <Route path="/:id" nest>
        <PageById page={HubPage} />
      </Route>
    </Switch>
  );
}
