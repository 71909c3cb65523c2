import { Route, Switch } from 'wouter';

import { NotFound } from '../../components/page';
import { PlayerList } from './player_list';
import { PlayerPage } from './player_page';

export default function PlayersArea() {
  return (
    <Switch>
      <Route path="/" component={PlayerList} />
      <Route path="/:id">
        {({ id }) => (/^\d+$/.test(id) ? <PlayerPage key={id} id={Number(id)} /> : <NotFound />)}
      </Route>
      <Route component={NotFound} />
    </Switch>
  );
}
