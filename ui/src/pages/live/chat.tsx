import { type FormEvent, useEffect, useState } from 'react';

import { errorMessage, serverNow } from '../../api/client';
import { useServerQuery, useServerSource } from '../../api/server_source';
import { useIsAdmin, useUser } from '../../api/session';
import type { ChatMessage } from '../../api/types';
import { Button } from '../../components/button';
import { GameText, PlayerName } from '../../components/game_text';
import { Log, type LogLine } from '../../components/log';
import { Panel } from '../../components/page';
import { type ChatLine, pollInterval, useRecent } from './use_live';

interface SentLine {
  time: number;
  text: string;
  request: Promise<unknown>;
}

interface ChatProps {
  feedLines: (ChatLine & { key: number })[];
  isFeedOpen: boolean;
}

// The stored chat without the lines that the feed has delivered too.
function storedLines(messages: ChatMessage[], feedLines: ChatLine[]) {
  return messages
    .filter(({ channel }) => channel !== 'PM')
    .map(({ id, time_add, client_name, message, channel }) => ({
      key: `stored-${id}`,
      time: Date.parse(time_add) / 1000,
      name: client_name,
      text: message,
      isTeamChat: channel === 'TEAM',
    }))
    .filter(
      ({ time, text }) =>
        !feedLines.some((line) => line.text === text && Math.abs(line.time - time) < 5),
    )
    .reverse();
}

// The recent stored chat, continued by the live feed or, without one, by polling.
export function Chat({ feedLines, isFeedOpen }: ChatProps) {
  const source = useServerSource();
  const isAdmin = useIsAdmin();
  const username = useUser()?.username;
  const [sentLines, addSentLine] = useRecent<SentLine>();
  // On a busy server a screen reader would talk constantly, so it only does while the chat has focus.
  const [hasFocus, setHasFocus] = useState(false);
  const stored = useServerQuery(['recent-chat'], (source) => source.chat({ limit: 50 }), {
    refetchInterval: !isFeedOpen && pollInterval,
  });
  useEffect(() => {
    if (isFeedOpen) void stored.refetch(); // fills the gap before the feed opened
  }, [isFeedOpen]);

  const lines: LogLine[] = [
    ...[...storedLines(stored.data ?? [], feedLines), ...feedLines].map((line) => ({
      ...line,
      content: <PlayerLine line={line} />,
    })),
    ...sentLines.map(({ key, time, text, request }) => ({
      key: `sent-${key}`,
      time,
      content: (
        <>
          <b className="own-name">{username}</b>: <GameText text={text} />{' '}
          <Delivery request={request} />
        </>
      ),
    })),
  ].sort((a, b) => a.time - b.time);

  const say = (text: string) => {
    const request = source.say(text);
    // serverNow() may be a second behind the latest line; the new one still belongs at the end.
    const time = Math.max(Math.floor(serverNow() / 1000), lines.at(-1)?.time ?? 0);
    addSentLine({ time, text, request });
    return request;
  };

  return (
    <Panel title="Chat" className="live-chat">
      <div className="chat" onFocus={() => setHasFocus(true)} onBlur={() => setHasFocus(false)}>
        <Log
          label="Chat"
          empty="What players say appears here."
          announce={hasFocus}
          lines={lines}
        />
        {isAdmin && <SayForm say={say} />}
      </div>
    </Panel>
  );
}

function PlayerLine({ line }: { line: ChatLine }) {
  return (
    <>
      <PlayerName name={line.name} />
      {line.isTeamChat && <span className="quiet"> (team)</span>}: <GameText text={line.text} />
    </>
  );
}

function Delivery({ request }: { request: Promise<unknown> }) {
  const [state, setState] = useState('sending…');
  useEffect(() => {
    request.then(
      () => setState('sent'),
      () => setState('not sent'),
    );
  }, [request]);
  return <small className={state === 'not sent' ? 'error' : 'quiet'}>{state}</small>;
}

// Clears at once, so that the next line can be typed while the previous one is sent.
function SayForm({ say }: { say: (text: string) => Promise<unknown> }) {
  const [draft, setDraft] = useState('');
  const [error, setError] = useState('');

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const text = draft.trim();
    if (!text) return;
    setDraft('');
    setError('');
    try {
      await say(text);
    } catch (failure) {
      setError(`Not sent: ${errorMessage(failure)}`);
      setDraft((current) => current || text);
    }
  };

  return (
    <form className="prompt" onSubmit={submit}>
      <input
        aria-label="Message to everyone on the server"
        placeholder="Say to everyone"
        autoComplete="off"
        enterKeyHint="send"
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
      />
      <Button type="submit" variant="primary">
        Send
      </Button>
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
    </form>
  );
}
