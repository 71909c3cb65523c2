import { type ReactNode, useState } from 'react';
import { Link } from 'wouter';

import { type LiveState, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { Button } from '../../components/button';
import { Log } from '../../components/log';
import { gameTypeName } from '../../components/game_types';
import { Page, Panel } from '../../components/page';
import { Notice, type Tone } from '../../components/states';
import { ChangeMapDialog } from '../maps/change_map';
import { Totals } from '../statistics/totals';
import { Chat } from './chat';
import { eventText } from './event_text';
import { Players } from './players';
import { type Live, useLive } from './use_live';
import './live.css';

type View = 'Players' | 'Chat' | 'Events';

// The game server right now: who is playing, what they say, and what happens. `isOffline` is
// true while a managed server's bot is not connected.
export default function LivePage({ isOffline = false }: { isOffline?: boolean }) {
  const live = useLive(isOffline);
  const isAdmin = useIsAdmin();
  const isManaged = useServerSource().serverId !== null;
  const [view, setView] = useState<View>('Players'); // a phone shows one panel at a time
  const [isChangingMap, setIsChangingMap] = useState(false);
  // A bot that is starting learns the map last, and until then its player list is incomplete.
  const isStarting = live.state.data?.map === null;
  const state = isOffline || isStarting ? undefined : live.state.data;
  const hasFailed = isOffline || live.state.isError || live.gameProblem !== null;
  const views: View[] = isManaged ? ['Players', 'Chat'] : ['Players', 'Chat', 'Events'];

  return (
    <Page
      title={state?.hostname ?? 'Live'}
      subtitle={
        state ? summary(state) : !hasFailed && (isStarting ? 'The bot is starting…' : 'Connecting…')
      }
      actions={
        <>
          {!isManaged && (
            <div className="live-totals wide-only">
              <Totals />
            </div>
          )}
          {isAdmin && !isOffline && (
            <Button onClick={() => setIsChangingMap(true)}>Change map</Button>
          )}
        </>
      }
    >
      {!isOffline && <ConnectionNotice live={live} />}
      <div className="tabs live-views" role="group" aria-label="Panel to show">
        {views.map((each) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === view}
            onClick={() => setView(each)}
          >
            {each}
          </button>
        ))}
      </div>
      <div className="live" data-view={view} data-feed={live.feedState}>
        <Players state={state} hasFailed={hasFailed} />
        <Chat feedLines={live.chat} isFeedOpen={live.feedState === 'open'} />
        {!isManaged && (
          <Panel title="Events" className="live-events">
            <Log
              label="Events"
              empty={
                live.feedState === 'blocked'
                  ? 'Events need the live feed.'
                  : 'Joins, votes, warnings and kicks appear here.'
              }
              lines={live.events.map((event) => ({ ...event, content: eventText(event) }))}
            />
          </Panel>
        )}
      </div>
      {isChangingMap && <ChangeMapDialog onClose={() => setIsChangingMap(false)} />}
    </Page>
  );
}

function summary({ map, gameType, players, maxClients }: LiveState): string {
  const count = maxClients === null ? players.length : `${players.length} of ${maxClients}`;
  return [map, gameType && gameTypeName(gameType), `${count} players`].filter(Boolean).join(' · ');
}

function GameNotice({ tone = 'danger', children }: { tone?: Tone; children: ReactNode }) {
  const { serverId } = useServerSource();
  const settings = serverId === null ? '~/settings/server' : `~/servers/${serverId}/settings`;
  const isAdmin = useIsAdmin();
  return (
    <Notice tone={tone}>
      {children} {isAdmin && <Link to={settings}>Check the settings</Link>}
    </Notice>
  );
}

function ConnectionNotice({ live }: { live: Live }) {
  const isAdmin = useIsAdmin();
  if (live.state.error?.message.includes('bot not fully initialised')) {
    return <GameNotice>The bot is starting, or waits for a usable configuration.</GameNotice>;
  }
  if (live.state.error) {
    return (
      <Notice
        tone="danger"
        action={
          <Button small onClick={live.retry}>
            Try now
          </Button>
        }
      >
        {live.state.error.message} Trying again…
      </Notice>
    );
  }
  if (live.gameProblem) {
    return (
      <GameNotice>
        The bot cannot query the game server, so what you see may be out of date. Reason:{' '}
        {live.gameProblem.replace(/\.?$/, '.')}
      </GameNotice>
    );
  }
  if (isAdmin && live.state.data?.followsLog === false) {
    return (
      <GameNotice tone="warning">
        The bot does not read the game log, so it sees no chat and no kills, and chat commands,
        statistics and most plugins do not work.
      </GameNotice>
    );
  }
  if (live.feedState !== 'blocked') return null;
  return (
    <Notice>
      The live feed is blocked, so this page refreshes every few seconds. A proxy must forward
      websockets for it.
    </Notice>
  );
}
