import { useState } from 'react';
import { Link, useLocation } from 'wouter';

import { api } from '../../api/client';
import { type PlayerGroup, usePlayerGroups } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { Button } from '../../components/button';
import { TextField } from '../../components/fields';
import { FormDialog } from '../../components/form';
import { formatCount } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { Query } from '../../components/states';
import { type Column, Table } from '../../components/table';
import type { Member } from './members';

export interface GroupDetail {
  player_group: PlayerGroup;
  members: Member[];
  assigned_servers: { id: number }[];
}

export const groupColumn: Column<PlayerGroup> = {
  header: 'Group',
  kind: 'main',
  cell: ({ id, name, description }) => (
    <div className="entry">
      <Link to={`~/player-groups/${id}`}>{name}</Link>
      <small>{description}</small>
    </div>
  ),
};

function Reach({ groupId }: { groupId: number }) {
  const detail = useGet<GroupDetail>(`/player-groups/${groupId}`).data;
  if (!detail) return null;
  const { members, assigned_servers } = detail;
  return `${formatCount(members.length, 'member')} on ${formatCount(assigned_servers.length, 'server')}`;
}

export function GroupList() {
  const [isCreating, setIsCreating] = useState(false);
  return (
    <Page
      title="Player groups"
      subtitle="Give players rights on several servers at once."
      actions={
        <Button variant="primary" onClick={() => setIsCreating(true)}>
          New group
        </Button>
      }
    >
      <Panel>
        <Query query={usePlayerGroups()}>
          {({ player_groups }) => (
            <Table
              label="Player groups"
              rows={player_groups}
              rowKey={(group) => group.id}
              empty="There are no groups yet. Create one, add players, and assign it to servers. Player groups need a master that uses SQLite."
              stacked
              columns={[
                groupColumn,
                { header: 'Applies to', kind: 'detail', cell: ({ id }) => <Reach groupId={id} /> },
              ]}
            />
          )}
        </Query>
      </Panel>
      {isCreating && <GroupDialog onClose={() => setIsCreating(false)} />}
    </Page>
  );
}

// Edits the group, or creates one and opens its page.
export function GroupDialog({ group, onClose }: { group?: PlayerGroup; onClose: () => void }) {
  const [, navigate] = useLocation();
  const groups = usePlayerGroups().data?.player_groups ?? [];
  const save = async (edited: { name?: string; description?: string }) => {
    const body = { ...edited, name: edited.name?.trim() };
    // The API reports a duplicate with the database's own message.
    if (groups.some(({ id, name }) => name === body.name && id !== group?.id)) {
      throw new Error(`A group named “${body.name}” already exists.`);
    }
    if (!group) return (await api.post<{ id: number }>('/player-groups', body)).id;
    await api.put(`/player-groups/${group.id}`, body);
    return group.id;
  };

  return (
    <FormDialog
      title={group ? `Edit ${group.name}` : 'New player group'}
      values={{ name: group?.name ?? '', description: group?.description ?? '' }}
      onSave={save}
      submitLabel={group ? 'Save' : 'Create group'}
      onDone={(id) => group ?? navigate(`~/player-groups/${id}`)}
      onClose={onClose}
    >
      <TextField name="name" label="Name" required pattern=".*\S.*" />
      <TextField name="description" label="Description" />
    </FormDialog>
  );
}
