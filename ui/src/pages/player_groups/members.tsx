import { useState } from 'react';
import { useFormContext } from 'react-hook-form';

import { api } from '../../api/client';
import { usePlayerGroups } from '../../api/fleet';
import { bitsOfLevel } from '../../api/levels';
import { useGet, useGroups } from '../../api/queries';
import { Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { Field, SelectField, TextField } from '../../components/fields';
import { FormDialog } from '../../components/form';
import { Time } from '../../components/format';
import { PlayerName, withoutColors } from '../../components/game_text';
import { Level } from '../../components/level';
import { Panel } from '../../components/page';
import { Query } from '../../components/states';
import { Table } from '../../components/table';

export interface PlayerIdentity {
  client_guid: string;
  client_name: string | null; // null until the player has been seen
}

export interface Member extends PlayerIdentity {
  group_bits: bigint;
  note: string;
}

const newMember = { group_bits: bitsOfLevel(20), note: '' };

function plainName({ client_name, client_guid }: PlayerIdentity): string {
  return withoutColors(client_name ?? client_guid);
}

function memberPath(groupId: number, { client_guid }: PlayerIdentity): string {
  return `/player-groups/${groupId}/members/${encodeURIComponent(client_guid)}`;
}

export function Identity({ player }: { player: PlayerIdentity }) {
  return (
    <div className="entry">
      {player.client_name === null ? 'Not seen yet' : <PlayerName name={player.client_name} />}
      <small className="monospace">{player.client_guid}</small>
    </div>
  );
}

export function Members({ groupId, members }: { groupId: number; members: Member[] }) {
  const [editing, setEditing] = useState<Member | 'new' | null>(null);
  const close = () => setEditing(null);

  return (
    <Panel
      title="Members"
      actions={
        <Button variant="primary" onClick={() => setEditing('new')}>
          Add member
        </Button>
      }
    >
      <Table
        label="Members"
        stacked
        rows={members}
        rowKey={(member) => member.client_guid}
        empty="This group has no members yet. Add a player by name or GUID."
        columns={[
          { header: 'Player', kind: 'main', cell: (member) => <Identity player={member} /> },
          { header: 'Level', cell: (member) => <Level bits={member.group_bits} /> },
          {
            header: 'Note',
            kind: 'detail',
            cell: ({ note }) => note && <div className="wrapped">{note}</div>,
          },
          {
            header: 'Actions',
            kind: 'actions',
            cell: (member) => (
              <>
                <Button
                  small
                  aria-label={`Edit ${plainName(member)}`}
                  onClick={() => setEditing(member)}
                >
                  Edit
                </Button>
                <RemoveMember groupId={groupId} member={member} />
              </>
            ),
          },
        ]}
      />
      {editing === 'new' ? (
        <NewMember groupId={groupId} onClose={close} />
      ) : (
        editing && <EditMember groupId={groupId} member={editing} onClose={close} />
      )}
    </Panel>
  );
}

function MemberFields() {
  const options = useGroups().map(({ name, level }) => ({
    value: bitsOfLevel(level),
    label: `${name} (${level})`,
  }));
  return (
    <>
      <SelectField name="group_bits" label="Level" options={options} />
      <TextField name="note" label="Note" />
    </>
  );
}

interface Match {
  id: number;
  guid: string;
  name: string;
  time_add: string;
}

// Fills the form's `client_guid` with that of a player whom the master knows.
function PlayerSearch() {
  const form = useFormContext();
  const [text, setText] = useState('');
  const [isSearching, setIsSearching] = useState(false);
  const query = useGet<{ clients: Match[] }>(
    '/clients',
    { search: text, limit: 6 },
    { enabled: isSearching, keepPrevious: true },
  );
  const choose = ({ guid, name }: Match) => {
    form.setValue('client_guid', guid, { shouldDirty: true });
    setText(withoutColors(name));
    setIsSearching(false);
  };

  return (
    <>
      <Field label="Find a player">
        {(control) => (
          <input
            {...control}
            type="search"
            autoComplete="off"
            value={text}
            onChange={({ target }) => {
              setText(target.value);
              form.setValue('client_guid', '', { shouldDirty: true }); // of the player chosen before
              setIsSearching(target.value.trim() !== '');
            }}
          />
        )}
      </Field>
      {isSearching && (
        <Query query={query}>
          {({ clients }) => (
            <ul className="file-list">
              {clients.length === 0 && <li className="quiet">Nobody has that name.</li>}
              {clients.map((match) => (
                <li key={match.id}>
                  <button type="button" onClick={() => choose(match)}>
                    <span>
                      <PlayerName name={match.name} />
                    </span>
                    <small className="quiet">
                      first seen <Time value={match.time_add} relative />
                    </small>
                  </button>
                </li>
              ))}
            </ul>
          )}
        </Query>
      )}
    </>
  );
}

function NewMember({ groupId, onClose }: { groupId: number; onClose: () => void }) {
  return (
    <FormDialog
      title="Add member"
      values={{ ...newMember, client_guid: '' }}
      onSubmit={(body) => api.post(`/player-groups/${groupId}/members`, body)}
      submitLabel="Add member"
      success="The member was added."
      onClose={onClose}
    >
      <PlayerSearch />
      <TextField name="client_guid" label="GUID" className="monospace" required />
      <MemberFields />
    </FormDialog>
  );
}

export function AddToGroupDialog(props: { player: PlayerIdentity; onClose: () => void }) {
  const { player, onClose } = props;
  const groups = usePlayerGroups().data?.player_groups ?? [];
  return (
    <FormDialog
      title={`Add ${plainName(player)} to a group`}
      values={{ ...newMember, groupId: groups[0]?.id }}
      onSubmit={({ groupId, ...body }) => api.put(memberPath(groupId, player), body)}
      submitLabel="Add member"
      success="The member was added."
      onClose={onClose}
    >
      <SelectField
        name="groupId"
        label="Group"
        hint="The level applies on every server that the group is assigned to."
        options={groups.map(({ id, name }) => ({ value: id, label: name }))}
      />
      <MemberFields />
    </FormDialog>
  );
}

interface MemberProps {
  groupId: number;
  member: Member;
}

function EditMember({ groupId, member, onClose }: MemberProps & { onClose: () => void }) {
  const save = async (edited: Partial<typeof newMember>) => {
    const { members } = await api.get<{ members: Member[] }>(`/player-groups/${groupId}/members`);
    const stored = members.find(({ client_guid }) => client_guid === member.client_guid);
    if (!stored) throw new Error('This player is no longer a member.');
    const { group_bits, note } = { ...stored, ...edited };
    return api.put(memberPath(groupId, member), { group_bits, note });
  };
  return (
    <FormDialog
      title={`Edit ${plainName(member)}`}
      values={{ group_bits: member.group_bits, note: member.note }}
      onSave={save}
      success="The member was saved."
      onClose={onClose}
    >
      <MemberFields />
    </FormDialog>
  );
}

function RemoveMember({ groupId, member }: MemberProps) {
  return (
    <ConfirmButton
      danger
      label="Remove"
      button={{ small: true, 'aria-label': `Remove ${plainName(member)}` }}
      title={`Remove ${plainName(member)}?`}
      confirmLabel="Remove"
      onConfirm={() => api.delete(memberPath(groupId, member))}
      success="The member was removed."
    >
      The player loses the rights that this group grants, on all of its servers.
    </ConfirmButton>
  );
}
