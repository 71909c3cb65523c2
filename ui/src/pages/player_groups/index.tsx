import { Route, Switch } from 'wouter';

import { NotFound } from '../../components/page';
import { PageById } from '../../components/page_by_id';
import { GroupList } from './group_list';
import { GroupPage } from './group_page';

export default function PlayerGroupsArea() {
  return (
    <Switch>
      <Route path="/" component={GroupList} />
      <Route path="/:id">
        <PageById page={GroupPage} />
      </Route>
      <Route component={NotFound} />
    </Switch>
  );
}
