import { useRef, useState } from 'react';

import { ApiError, errorMessage } from '../../api/client';
import { refreshQueries } from '../../api/queries';
import { type LivePlayer, useServerSource } from '../../api/server_source';
import { useActionError } from '../../components/action_error';
import { Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { Dialog } from '../../components/dialog';
import { Field } from '../../components/fields';
import { PlayerName, withoutColors } from '../../components/game_text';
import { useIsMounted } from '../../components/is_mounted';
import { Notice } from '../../components/states';
import { toast } from '../../components/toast';

const banMinutes: Record<string, number> = {
  '1 hour': 60,
  '1 day': 1_440,
  '1 week': 10_080,
  '30 days': 43_200,
};

// What an action is called in a sentence, and how "<name> was …" ends if a standalone bot confirms
// its outcome. A master only learns that its bot has received the command.
interface Wording {
  noun: string;
  outcome?: string;
}

const banOf = (length: string): Wording => ({
  noun: `ban for ${length}`,
  outcome: `banned for ${length}`,
});
const permanentBan: Wording = { noun: 'permanent ban', outcome: 'banned permanently' };

function BanHint({ isManaged }: { isManaged: boolean }) {
  return (
    <small className="quiet">
      {isManaged
        ? 'A ban holds on this server only. The master can neither list nor lift it: use !unban in the game, on this server.'
        : 'A ban holds on this server. Lift it under History, or with !unban in the game.'}
    </small>
  );
}

interface Props {
  player: Pick<LivePlayer, 'cid' | 'guid' | 'name'>;
  hasLeft: boolean; // the slot may now belong to someone else
  onClose: () => void;
}

// Every action but a permanent ban is one click, so a kick takes two from the player list.
export function PlayerActionsDialog({ player, hasLeft, onClose }: Props) {
  const source = useServerSource();
  const isManaged = source.serverId !== null;
  const [reasonText, setReasonText] = useState('');
  const [message, setMessage] = useState('');
  const [running, setRunning] = useState<string[]>([]);
  const [error, setError] = useActionError();
  const isMounted = useIsMounted();
  const failures = useRef<string[]>([]); // since the latest click
  const { cid } = player;
  const reason = reasonText.trim() || undefined;
  const name = withoutColors(player.name);

  const run = async ({ noun, outcome }: Wording, action: () => Promise<unknown>) => {
    setRunning((others) => [...others, noun]);
    failures.current = [];
    setError('');
    try {
      // Only a standalone bot's answer to a ban has `kicked`.
      const result = (await action()) as { kicked?: boolean } | null;
      const absence = result?.kicked === false ? ' Nobody was kicked: the player has left.' : '';
      toast(
        outcome && !isManaged
          ? `${name} was ${outcome}.${absence}`
          : `${name}: the ${noun} was sent${isManaged ? ' to the bot' : ''}.`,
      );
      // An answer can arrive after the dialog of the next player has been opened.
      if (isMounted.current && failures.current.length === 0) onClose();
    } catch (failure) {
      // A standalone bot's own error states the outcome, which may be that the ban is in force.
      const isKnown = !isManaged && failure instanceof ApiError && failure.status === 500;
      const doubt = isKnown ? '' : `the ${noun} was not confirmed. `;
      failures.current.push(`${name}: ${doubt}${errorMessage(failure)}`);
      setError(failures.current.join(' '));
    }
    setRunning((all) => all.filter((each) => each !== noun));
    refreshQueries();
  };

  const button = (
    label: string,
    wording: Wording,
    action: () => Promise<unknown>,
    isBan = false,
  ) => (
    <Button
      key={label}
      variant={isBan ? 'danger' : undefined}
      busy={running.includes(wording.noun)}
      onClick={() => run(wording, action)}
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
      {hasLeft && running.length === 0 && (
        <Notice tone="warning">This player has left the server.</Notice>
      )}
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
          {button('Kick', { noun: 'kick', outcome: 'kicked' }, () => source.kick(player, reason))}
          {button('Mute', { noun: 'mute' }, () => source.mute(cid, reason))}
          {button('Unmute', { noun: 'unmute' }, () => source.unmute(cid))}
        </div>
        {isManaged && (
          <small className="quiet">
            On a managed server, Mute and Unmute send the same command, which switches the mute on
            or off.
          </small>
        )}
        <div className="action-grid">
          {Object.entries(banMinutes).map(([length, minutes]) =>
            button(
              `Ban for ${length}`,
              banOf(length),
              () => source.ban(player, reason, minutes),
              true,
            ),
          )}
          <ConfirmButton
            key={`${hasLeft}`} // closes the question when the player leaves
            danger
            label="Ban permanently"
            title={`Ban ${name} permanently?`}
            confirmLabel="Ban"
            onConfirm={() => run(permanentBan, () => source.ban(player, reason))}
          >
            <BanHint isManaged={isManaged} />
          </ConfirmButton>
        </div>
        <BanHint isManaged={isManaged} />
        <form
          onSubmit={(event) => {
            event.preventDefault();
            void run({ noun: 'message' }, () => source.message(cid, message));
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
                <Button type="submit" busy={running.includes('message')}>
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
