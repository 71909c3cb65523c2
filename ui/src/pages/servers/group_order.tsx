import { useController } from 'react-hook-form';
import { Link } from 'wouter';

import { api } from '../../api/client';
import { type PlayerGroup, usePlayerGroups } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { IconButton } from '../../components/button';
import { Field } from '../../components/fields';
import { Form } from '../../components/form';
import { Panel } from '../../components/page';
import { Empty, Query } from '../../components/states';
import { Table } from '../../components/table';
import { groupColumn } from '../player_groups/group_list';
import type { ServerProps } from './server_state';

// The player groups that apply on a server, in order of priority.
export function GroupOrder({ server }: ServerProps) {
  const path = `/servers/${server.id}/player-groups`;
  const assigned = useGet<{ player_groups: PlayerGroup[] }>(path);
  const all = usePlayerGroups();

  return (
    <Panel
      title="Player groups"
      description="A player in several groups gets the highest level. Among equal levels, the first group counts."
      className="narrow"
    >
      <Query query={all}>
        {({ player_groups: groups }) =>
          groups.length === 0 ? (
            <Empty>
              There are no player groups yet. <Link to="~/player-groups">Create one</Link>
            </Empty>
          ) : (
            <Query query={assigned}>
              {({ player_groups }) => (
                <Form
                  values={{ group_ids: player_groups.map((group) => group.id) }}
                  onSave={(edited) => api.put(path, edited)}
                  success="The player groups were saved."
                >
                  <OrderField groups={groups} />
                </Form>
              )}
            </Query>
          )
        }
      </Query>
    </Panel>
  );
}

function OrderField({ groups }: { groups: PlayerGroup[] }) {
  const { field } = useController({ name: 'group_ids' });
  const chosen = (field.value as number[]).flatMap((id) => groups.filter((each) => each.id === id));
  const ids = chosen.map((group) => group.id);
  const others = groups.filter((group) => !ids.includes(group.id));
  const swap = (first: number) => {
    const next = [...ids];
    next.splice(first, 2, ids[first + 1], ids[first]);
    field.onChange(next);
  };

  return (
    <>
      <Table
        label="Assigned groups"
        rows={chosen}
        rowKey={(group) => group.id}
        empty="No player group applies on this server."
        columns={[
          { header: 'Order', kind: 'number', cell: (_, index) => index + 1 },
          groupColumn,
          {
            header: 'Actions',
            kind: 'actions',
            cell: ({ id, name }, index) => (
              <>
                <IconButton
                  small
                  icon="up"
                  label={`Move ${name} up`}
                  disabled={index === 0}
                  onClick={() => swap(index - 1)}
                />
                <IconButton
                  small
                  icon="down"
                  label={`Move ${name} down`}
                  disabled={index === ids.length - 1}
                  onClick={() => swap(index)}
                />
                <IconButton
                  small
                  icon="close"
                  label={`Remove ${name}`}
                  onClick={() => field.onChange(ids.filter((each) => each !== id))}
                />
              </>
            ),
          },
        ]}
      />
      {others.length > 0 && (
        <Field label="Add a group">
          {(control) => (
            <select
              {...control}
              value=""
              onChange={({ target }) => field.onChange([...ids, Number(target.value)])}
            >
              <option value="">Choose…</option>
              {others.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
            </select>
          )}
        </Field>
      )}
    </>
  );
}
