import { type FormEvent, type KeyboardEvent, useState } from 'react';

import { errorMessage } from '../../api/client';
import { useServerSource } from '../../api/server_source';
import { onUserChange } from '../../api/session';
import { Store, useStore } from '../../api/store';
import { Button } from '../../components/button';
import { GameText } from '../../components/game_text';
import { Log } from '../../components/log';
import { Panel } from '../../components/page';

interface Entry {
  key: number;
  time: number;
  serverId: number | null;
  command: string;
  reply?: string | null; // undefined while the command runs
  error?: string;
}

const maximumEntries = 200;

// Commands may contain passwords, so the history is kept in memory only, until sign-out.
const history = new Store<Entry[]>([]);
onUserChange(() => history.set([]));
let nextKey = 0;

async function record(serverId: number | null, command: string, reply: Promise<string | null>) {
  const entry = { key: nextKey++, time: Date.now() / 1000, serverId, command };
  history.set([...history.get(), entry].slice(-maximumEntries));
  const result = await reply.then(
    (reply) => ({ reply }),
    (error) => ({ error: errorMessage(error) }),
  );
  history.set(history.get().map((each) => (each === entry ? { ...entry, ...result } : each)));
}

export function Rcon() {
  const source = useServerSource();
  const isManaged = source.serverId !== null;
  const entries = useStore(history).filter((entry) => entry.serverId === source.serverId);
  const [command, setCommand] = useState('');
  const [stepsBack, setStepsBack] = useState(0);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    const text = command.trim();
    if (!text) return;
    void record(source.serverId, text, source.rcon(text));
    setCommand('');
    setStepsBack(0);
  };

  const recall = (event: KeyboardEvent) => {
    const steps = stepsBack + ({ ArrowUp: 1, ArrowDown: -1 }[event.key] ?? NaN);
    if (!(steps >= 0 && steps <= entries.length)) return;
    event.preventDefault();
    setStepsBack(steps);
    setCommand(steps === 0 ? '' : entries.at(-steps)!.command);
  };

  return (
    <Panel
      title="Remote console"
      description={
        isManaged && 'The command is sent to the bot. Neither a reply nor the outcome comes back.'
      }
      className="rcon"
    >
      <Log
        label="Console output"
        announce
        empty={`Type an RCON command, such as “${isManaged ? 'cyclemap' : 'status'}”. The up and down keys recall earlier commands.`}
        lines={entries.map((entry) => ({
          ...entry,
          content: <Output entry={entry} onRecall={() => setCommand(entry.command)} />,
        }))}
      />
      <form className="prompt" onSubmit={submit}>
        <input
          className="monospace"
          aria-label="Command"
          placeholder="Command"
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          enterKeyHint="send"
          value={command}
          onChange={(event) => setCommand(event.target.value)}
          onKeyDown={recall}
        />
        <Button type="submit" variant="primary">
          Run
        </Button>
      </form>
    </Panel>
  );
}

function Output({
  entry: { command, reply, error },
  onRecall,
}: {
  entry: Entry;
  onRecall: () => void;
}) {
  const status =
    reply === undefined ? 'Running…' : reply === null ? 'Sent.' : 'No output, or no reply.';
  return (
    <>
      <button type="button" className="command monospace" title="Use again" onClick={onRecall}>
        {command}
      </button>
      {reply?.trim() ? (
        <pre>
          <GameText text={reply.trimEnd()} />
        </pre>
      ) : (
        <p className={error ? 'error' : 'quiet'}>{error ?? status}</p>
      )}
    </>
  );
}
