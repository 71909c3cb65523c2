import { api } from '../../api/client';
import { useGet } from '../../api/queries';
import { useIsAdmin } from '../../api/session';
import { TextAreaField, TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { Page, Panel } from '../../components/page';
import { Query } from '../../components/states';
import { Tabs } from '../../components/tabs';
import { NewPasswordFields, checkedPassword } from './new_password';
import { Users } from './users';

export default function AccountsPage() {
  const isAdmin = useIsAdmin();
  return (
    <Page title={isAdmin ? 'Accounts' : 'Your account'}>
      <Tabs
        label="Accounts"
        tabs={[
          { path: '/users', label: 'Web users', content: <Users />, hidden: !isAdmin },
          {
            path: '/me',
            label: 'Your account',
            content: (
              <div className="columns">
                <OwnNote />
                <OwnPassword />
              </div>
            ),
          },
        ]}
      />
    </Page>
  );
}

function OwnNote() {
  return (
    <Panel title="Your note">
      <Query query={useGet<{ content: string }>('/notes')}>
        {(note) => (
          <Form
            values={note}
            onSubmit={(body) => api.put('/notes', body)}
            submitLabel="Save note"
            success="Your note was saved."
          >
            <TextAreaField name="content" label="Note" hint="Only you can see it." rows={8} />
          </Form>
        )}
      </Query>
    </Panel>
  );
}

function OwnPassword() {
  return (
    <Panel title="Your password">
      <Form
        values={{ current: '', password: '', repeated: '' }}
        onSubmit={(values) =>
          api.put('/users/me/password', {
            current_password: values.current,
            new_password: checkedPassword(values),
          })
        }
        submitLabel="Change password"
        success="Your password was changed."
        clearOnSuccess
        transient
      >
        <TextField
          name="current"
          label="Current password"
          type="password"
          autoComplete="current-password"
          required
        />
        <NewPasswordFields />
      </Form>
    </Panel>
  );
}
