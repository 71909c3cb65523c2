import { useState } from 'react';

import { api } from '../../api/client';
import { ActionButton, Button } from '../../components/button';
import { Dialog } from '../../components/dialog';
import { withoutColors } from '../../components/game_text';
import { Facts, Panel } from '../../components/page';
import { Table } from '../../components/table';
import { serverColumns } from '../servers/server_list';
import {
  type BotDialogProps,
  type HubBot,
  InstallBot,
  InstallGame,
  Reconfigure,
  RemoveBot,
  botPath,
} from './bot_forms';
import type { HubResult } from './hub_state';

interface BotsProps {
  hubId: number;
  bots: HubBot[];
  isOnline: boolean;
}

export function Bots({ hubId, bots, isOnline }: BotsProps) {
  const [selected, setSelected] = useState<HubBot | 'new' | null>(null);
  const close = () => setSelected(null);

  return (
    <Panel
      title="Bots"
      actions={
        <Button variant="primary" disabled={!isOnline} onClick={() => setSelected('new')}>
          Install a server
        </Button>
      }
    >
      <Table<HubBot>
        label="Bots"
        stacked
        rows={bots}
        rowKey={(bot) => bot.id}
        empty="No bots are listed for this hub yet. If its host already has some, find them under Servers, or install them again under their old names, without a game server."
        columns={[
          ...serverColumns,
          {
            header: 'Actions',
            kind: 'actions',
            cell: (bot) => (
              <Button
                small
                disabled={!isOnline}
                aria-label={`Manage ${withoutColors(bot.name)}`}
                onClick={() => setSelected(bot)}
              >
                Manage
              </Button>
            ),
          },
        ]}
      />
      {selected === 'new' ? (
        <InstallBot hubId={hubId} onClose={close} />
      ) : (
        selected && (
          <ManageBot
            hubId={hubId}
            bot={selected}
            sharesSlug={bots.some(({ id, slug }) => slug === selected.slug && id !== selected.id)}
            onClose={close}
          />
        )
      )}
    </Panel>
  );
}

const forms = { reconfigure: Reconfigure, install: InstallGame, remove: RemoveBot };

function ManageBot(props: BotDialogProps) {
  const { hubId, bot, onClose } = props;
  const [form, setForm] = useState<keyof typeof forms>();
  if (form) {
    const Form = forms[form];
    return <Form {...props} />;
  }

  const control = (label: string) => (
    <ActionButton
      action={() =>
        api.post<HubResult>(`${botPath(hubId, bot)}/action`, { action: label.toLowerCase() })
      }
      success={({ message }) => message}
    >
      {label}
    </ActionButton>
  );
  return (
    <Dialog title={withoutColors(bot.name)} onClose={onClose}>
      <Facts items={{ Identifier: <code>{bot.slug}</code> }} />
      <fieldset>
        <legend>Bot</legend>
        <div className="row">
          {control('Start')}
          {control('Stop')}
          {control('Restart')}
        </div>
      </fieldset>
      <small className="quiet">The hub acts at its next heartbeat. The game keeps running.</small>
      <fieldset>
        <legend>Game server</legend>
        <div className="row">
          <Button disabled={bot.port === 0} onClick={() => setForm('reconfigure')}>
            Reconfigure
          </Button>
          <Button onClick={() => setForm('install')}>Install game server</Button>
        </div>
      </fieldset>
      <div className="row">
        <Button variant="danger" onClick={() => setForm('remove')}>
          Remove bot and game server
        </Button>
      </div>
    </Dialog>
  );
}
