import { useEffect, useRef, useState } from 'preact/hooks';

import { GameText, PlayerName } from '../game_text';
import { Log } from './log';
import type { ChatLine } from './use_live';

interface Props {
  lines: (ChatLine & { key: number })[];
  say: ((text: string) => Promise<void>) | null; // null for those who may only read
}

// New lines are read out only to those who are in the chat: on a busy server they would talk over
// everything else.
export function Chat({ lines, say }: Props) {
  const [hasFocus, setHasFocus] = useState(false);
  return (
    <section
      class="panel chat"
      aria-labelledby="chat-title"
      onFocusIn={() => setHasFocus(true)}
      onFocusOut={() => setHasFocus(false)}
    >
      <h2 id="chat-title">Chat</h2>
      <Log
        label="Chat"
        empty="What players say appears here."
        spoken={hasFocus}
        lines={lines.map((line) => ({ ...line, content: <Spoken {...line} /> }))}
      />
      {say && <SayForm say={say} />}
    </section>
  );
}

function Spoken({ name, text, to, sending }: ChatLine) {
  return (
    <>
      {sending ? <b class="own">{name}</b> : <PlayerName name={name} />}
      {to === 'team' && <span class="quiet"> to the team</span>}: <GameText text={text} />
      {sending && <Delivery sending={sending} />}
    </>
  );
}

// The players see a line half a second after it was written, or later on a slow connection.
function Delivery({ sending }: { sending: Promise<unknown> }) {
  const [state, setState] = useState('sending…');
  useEffect(() => {
    sending.then(
      () => setState('sent'),
      () => setState('not sent'),
    );
  }, [sending]);
  return <small class={state === 'not sent' ? 'error' : 'quiet'}> {state}</small>;
}

function SayForm({ say }: { say: (text: string) => Promise<void> }) {
  const input = useRef<HTMLInputElement>(null);
  const [error, setError] = useState('');

  const submit = async (event: Event) => {
    event.preventDefault();
    const field = input.current!;
    const text = field.value.trim();
    if (!text) return;
    field.value = '';
    setError('');
    try {
      await say(text);
    } catch (fault) {
      setError(`Not sent: ${(fault as Error).message}`);
      if (!field.value) field.value = text;
    }
  };

  return (
    <form class="say" onSubmit={submit}>
      <input
        ref={input}
        aria-label="Message to everyone on the server"
        placeholder="Say to everyone"
        autocomplete="off"
        enterkeyhint="send"
      />
      <button class="primary">Send</button>
      <p class="error" role="alert">
        {error}
      </p>
    </form>
  );
}
