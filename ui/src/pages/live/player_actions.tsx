import { useState } from 'react';

import { errorMessage } from '../../api/client';
import { refreshQueries } from '../../api/queries';
import { type LivePlayer, useServerSource } from '../../api/server_source';
import { Button } from '../../components/button';
import { Dialog } from '../../components/dialog';
import { Field } from '../../components/fields';
import { PlayerName, withoutColors } from '../../components/game_text';
import { Notice } from '../../components/states';
import { toast } from '../../components/toast';

const banMinutes: Record<string, number> = {
  '1 hour': 60,
  '1 day': 1_440,
  '1 week': 10_080,
  '30 days': 43_200,
};

interface Props {
  player: Pick<LivePlayer, 'cid' | 'guid' | 'name'>;
  hasLeft: boolean; // the slot may now belong to someone else
  onClose: () => void;
}

// Every action is one click, so a kick or ban takes two from the player list.
export function PlayerActionsDialog({ player, hasLeft, onClose }: Props) {
  const source = useServerSource();
  const [reasonText, setReasonText] = useState('');
  const [message, setMessage] = useState('');
  const [running, setRunning] = useState<string | null>(null);
  const [error, setError] = useState('');
  const { cid } = player;
  const reason = reasonText.trim() || undefined;

  // `outcome` completes the sentence "<name> was …" and identifies the running action.
  const run = async (outcome: string, action: () => Promise<unknown>) => {
    if (running) return;
    setRunning(outcome);
    setError('');
    try {
      await action();
      toast(`${withoutColors(player.name)} was ${outcome}.`);
      onClose();
    } catch (failure) {
      setError(errorMessage(failure));
    }
    setRunning(null);
    refreshQueries();
  };

  const button = (
    label: string,
    outcome: string,
    action: () => Promise<unknown>,
    isBan = false,
  ) => (
    <Button
      key={label}
      variant={isBan ? 'danger' : undefined}
      busy={running === outcome}
      onClick={() => run(outcome, action)}
    >
      {label}
    </Button>
  );

  return (
    <Dialog
      title={
        <>
          <PlayerName name={player.name} /> <small className="quiet">slot {cid}</small>
        </>
      }
      onClose={onClose}
    >
      {hasLeft && !running && <Notice tone="warning">This player has left the server.</Notice>}
      {error && <Notice tone="danger">{error}</Notice>}
      <fieldset className="stack" disabled={hasLeft}>
        <Field label="Reason (optional)">
          {(control) => (
            <input
              {...control}
              autoComplete="off"
              value={reasonText}
              onChange={(event) => setReasonText(event.target.value)}
            />
          )}
        </Field>
        <div className="action-grid three">
          {button('Kick', 'kicked', () => source.kick(player, reason))}
          {button('Mute', 'muted', () => source.mute(cid, reason))}
          {button('Unmute', 'unmuted', () => source.unmute(cid))}
        </div>
        <div className="action-grid">
          {Object.entries(banMinutes).map(([length, minutes]) =>
            button(
              `Ban for ${length}`,
              `banned for ${length}`,
              () => source.ban(player, reason, minutes),
              true,
            ),
          )}
          {button('Ban permanently', 'banned permanently', () => source.ban(player, reason), true)}
        </div>
        <form
          onSubmit={(event) => {
            event.preventDefault();
            void run('sent your message', () => source.message(cid, message));
          }}
        >
          <Field label="Private message">
            {(control) => (
              <div className="input-row">
                <input
                  {...control}
                  required
                  autoComplete="off"
                  enterKeyHint="send"
                  value={message}
                  onChange={(event) => setMessage(event.target.value)}
                />
                <Button type="submit" busy={running === 'sent your message'}>
                  Send
                </Button>
              </div>
            )}
          </Field>
        </form>
      </fieldset>
    </Dialog>
  );
}
