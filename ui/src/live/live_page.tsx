import { useEffect, useRef, useState } from 'preact/hooks';

import type { Api } from '../api';
import type { Connection } from '../feed';
import { GameText, withoutColors } from '../game_text';
import { Chat } from './chat';
import { eventText } from './event_text';
import { Log } from './log';
import { Players } from './players';
import { type ServerStatus, useLive } from './use_live';
import { useSilence } from './use_silence';
import './live_page.css';

const views = ['Players', 'Chat', 'Events'] as const;

// The game server as it is now: who plays, what they say, what happens.
export function LivePage({ api, onSignOut }: { api: Api; onSignOut: () => void }) {
  const live = useLive(api);
  const isGameSilent = useSilence(api, live.connection === 'open');
  const [view, setView] = useState<(typeof views)[number]>('Chat'); // of the three, on a phone
  const { user } = api.session;
  const count = live.players?.length ?? 0;
  const hostname = live.status?.hostname ?? 'Game server';

  // Tells those who hear the page that they are in.
  const title = useRef<HTMLHeadingElement>(null);
  useEffect(() => title.current?.focus(), []);
  useEffect(() => {
    document.title = `${withoutColors(hostname)} – Quorvane`;
  }, [hostname]);

  return (
    <div class="page">
      <header>
        <img src="/icon.svg" alt="Quorvane" width="28" height="28" />
        <h1 ref={title} tabIndex={-1}>
          <GameText text={hostname} />
        </h1>
        <p class="quiet">{live.status && summary(live.status, count)}</p>
        <button onClick={onSignOut} title={`Signed in as ${user.username}`}>
          Sign out
        </button>
      </header>
      <ConnectionState
        connection={live.connection}
        isGameSilent={isGameSilent}
        retry={live.retry}
      />
      <main class="live" data-view={view}>
        <Players players={live.players} />
        <Chat lines={live.chat} say={user.role === 'admin' ? live.say : null} />
        <section class="panel events" aria-labelledby="events-title">
          <h2 id="events-title">Events</h2>
          <Log
            label="Events"
            empty="Joins, votes, warnings and kicks appear here."
            lines={live.events.map((event) => ({ ...event, content: eventText(event) }))}
          />
        </section>
      </main>
      <nav class="views" aria-label="Parts of this page">
        {views.map((each) => (
          <button key={each} aria-pressed={each === view} onClick={() => setView(each)}>
            {each}
            {each === 'Players' && ` ${count}`}
          </button>
        ))}
      </nav>
    </div>
  );
}

function summary(status: ServerStatus, players: number) {
  if (status.error) return status.error;
  const places = status.max_clients === null ? '' : ` of ${status.max_clients}`;
  return `${status.map_name ?? 'no map yet'} · ${players}${places} players`;
}

const failures: Partial<Record<Connection, string>> = {
  lost: 'No connection to Quorvane. Trying again…',
  blocked: 'The live feed does not get through. A proxy in between must let websockets pass.',
};

interface ConnectionStateProps {
  connection: Connection;
  isGameSilent: boolean;
  retry: () => void;
}

function ConnectionState({ connection, isGameSilent, retry }: ConnectionStateProps) {
  const failure = failures[connection];
  const silence = isGameSilent && 'The game server does not answer. What you see may be old.';
  return (
    <div class="connection" data-failed={Boolean(failure || silence)}>
      <span role="status">{failure || silence}</span>
      {failure && <button onClick={retry}>Try now</button>}
    </div>
  );
}
