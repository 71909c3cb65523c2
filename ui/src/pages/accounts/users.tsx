import { useState } from 'react';

import { api } from '../../api/client';
import { useGet } from '../../api/queries';
import { type User, useUser } from '../../api/session';
import { Button } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { SelectField, TextField } from '../../components/fields';
import { FormDialog } from '../../components/form';
import { Time } from '../../components/format';
import { Panel } from '../../components/page';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';
import { passwordRule } from './new_password';

type Account = User & { created_at: string };

// The API accepts any role; only "admin" grants rights.
const roles = [
  { value: 'viewer', label: 'Viewer' },
  { value: 'admin', label: 'Administrator' },
];

const signInNote =
  'Until then, a dismissed administrator with an open page can create another account: to end all sign-ins at once, change the token secret under Settings > Web and restart.';

function RoleField() {
  return (
    <SelectField
      name="role"
      label="Role"
      options={roles}
      hint="A viewer can look at the server but not change it. A new role applies from the next sign-in."
    />
  );
}

export function Users() {
  const ownId = useUser()?.id;
  const [editing, setEditing] = useState<Account | 'new' | null>(null);
  const close = () => setEditing(null);
  return (
    <Panel
      title="Web users"
      actions={
        <Button variant="primary" onClick={() => setEditing('new')}>
          Add user
        </Button>
      }
    >
      <Query query={useGet<{ users: Account[] }>('/users')}>
        {({ users }) => (
          <Table
            label="Web users"
            stacked
            rows={users}
            rowKey={(user) => user.id}
            empty="There are no accounts."
            columns={[
              {
                header: 'User name',
                kind: 'main',
                cell: ({ id, username }) => (
                  <>
                    <b>{username}</b> {id === ownId && <Badge tone="info">You</Badge>}
                  </>
                ),
              },
              {
                header: 'Role',
                cell: ({ role }) => roles.find(({ value }) => value === role)?.label ?? role,
              },
              {
                header: 'Created',
                kind: 'detail',
                wideOnly: true,
                cell: (user) => <Time value={user.created_at} />,
              },
              {
                header: 'Actions',
                kind: 'actions',
                // Administrators cannot demote or delete themselves, so one always remains.
                cell: (user) =>
                  user.id !== ownId && (
                    <>
                      <Button
                        small
                        aria-label={`Edit ${user.username}`}
                        onClick={() => setEditing(user)}
                      >
                        Edit
                      </Button>
                      <DeleteUser user={user} />
                    </>
                  ),
              },
            ]}
          />
        )}
      </Query>
      {editing === 'new' ? (
        <NewUser onClose={close} />
      ) : (
        editing && <EditUser user={editing} onClose={close} />
      )}
    </Panel>
  );
}

function NewUser({ onClose }: { onClose: () => void }) {
  return (
    <FormDialog
      title="Add user"
      values={{ username: '', password: '', role: 'viewer' }}
      onSubmit={(body) => api.post('/users', body)}
      submitLabel="Add user"
      success="The user was added."
      onClose={onClose}
    >
      <TextField name="username" label="User name" required />
      <TextField name="password" label="Password" required {...passwordRule} />
      <RoleField />
    </FormDialog>
  );
}

function EditUser({ user, onClose }: { user: Account; onClose: () => void }) {
  return (
    <FormDialog
      title={`Edit ${user.username}`}
      values={{ role: user.role, password: '' }}
      onSave={(edited) => api.put(`/users/${user.id}`, edited)}
      success="The user was saved."
      onClose={onClose}
    >
      <RoleField />
      <small className="quiet">{signInNote}</small>
      <TextField
        name="password"
        label="New password"
        {...passwordRule}
        hint="Leave it empty to keep the current one."
      />
    </FormDialog>
  );
}

function DeleteUser({ user }: { user: Account }) {
  return (
    <ConfirmButton
      danger
      label="Delete"
      button={{ small: true, 'aria-label': `Delete ${user.username}` }}
      title={`Delete ${user.username}?`}
      confirmLabel="Delete"
      onConfirm={() => api.delete(`/users/${user.id}`)}
      success="The user was deleted."
    >
      <div className="stack">
        <p>
          The account and its note are deleted. An account with entries in the audit log cannot be
          deleted: change its role and password instead.
        </p>
        <p>An existing sign-in ends within 24 hours. {signInNote}</p>
      </div>
    </ConfirmButton>
  );
}
