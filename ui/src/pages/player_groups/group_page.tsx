import { useState } from 'react';
import { Link, useLocation } from 'wouter';

import { api } from '../../api/client';
import { type PlayerGroup, useServers } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { ActionButton, Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { formatCount } from '../../components/format';
import { GameText, withoutColors } from '../../components/game_text';
import { Page, Panel } from '../../components/page';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';
import { type GroupDetail, GroupDialog } from './group_list';
import { Members } from './members';

export function GroupPage({ id }: { id: number }) {
  const query = useGet<GroupDetail>(`/player-groups/${id}`);
  const [isEditing, setIsEditing] = useState(false);
  const group = query.data?.player_group;

  return (
    <Page
      title={group?.name ?? 'Player group'}
      subtitle={group?.description}
      back={{ to: '~/player-groups', label: 'Player groups' }}
      actions={
        query.data && (
          <>
            <Button onClick={() => setIsEditing(true)}>Edit group</Button>
            <DeleteGroup {...query.data} />
          </>
        )
      }
    >
      <Query query={query}>
        {(detail) => (
          <>
            <Members groupId={id} members={detail.members} />
            <Servers {...detail} />
          </>
        )}
      </Query>
      {isEditing && <GroupDialog group={group} onClose={() => setIsEditing(false)} />}
    </Page>
  );
}

function DeleteGroup({ player_group: { id, name }, members, assigned_servers }: GroupDetail) {
  const [, navigate] = useLocation();
  return (
    <ConfirmButton
      danger
      label="Delete group"
      title={`Delete ${name}?`}
      confirmLabel="Delete group"
      onConfirm={() => api.delete(`/player-groups/${id}`)}
      success="The group was deleted."
      onDone={() => navigate('~/player-groups')}
    >
      The list of {formatCount(members.length, 'member')} is deleted, and with it the rights that
      this group grants on {formatCount(assigned_servers.length, 'server')}.
    </ConfirmButton>
  );
}

function Servers({ player_group: group, assigned_servers }: GroupDetail) {
  const isAssigned = (serverId: number) => assigned_servers.some(({ id }) => id === serverId);
  const setAssigned = async (serverId: number, assigned: boolean) => {
    const path = `/servers/${serverId}/player-groups`;
    const { player_groups } = await api.get<{ player_groups: PlayerGroup[] }>(path);
    const others = player_groups.map(({ id }) => id).filter((id) => id !== group.id);
    await api.put(path, { group_ids: assigned ? [...others, group.id] : others });
  };

  return (
    <Panel title="Servers" description="The members have their level on the assigned servers.">
      <Query query={useServers()}>
        {({ servers }) => (
          <Table
            label="Servers"
            rows={servers}
            rowKey={(server) => server.id}
            empty="This master has no servers yet."
            columns={[
              {
                header: 'Server',
                kind: 'main',
                cell: ({ id, name }) => (
                  <div className="entry">
                    <Link to={`~/servers/${id}/users/groups`}>
                      <GameText text={name} />
                    </Link>
                  </div>
                ),
              },
              {
                header: 'State',
                cell: ({ id }) => isAssigned(id) && <Badge tone="success">Assigned</Badge>,
              },
              {
                header: 'Actions',
                kind: 'actions',
                cell: ({ id, name }) => {
                  const verb = isAssigned(id) ? 'Unassign' : 'Assign';
                  return (
                    <ActionButton
                      small
                      aria-label={`${verb} ${withoutColors(name)}`}
                      action={() => setAssigned(id, !isAssigned(id))}
                    >
                      {verb}
                    </ActionButton>
                  );
                },
              },
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}
