import { useState } from 'react';

import { api } from '../../api/client';
import { Button } from '../../components/button';
import { FieldGroup, NumberField, TextField } from '../../components/fields';
import { FormDialog } from '../../components/form';
import { Panel } from '../../components/page';
import { useConfig } from './config_section';

// The move from SQLite to MySQL.
export function Database() {
  const [isOpen, setIsOpen] = useState(false);
  const database = useConfig().data?.quorvane.database;
  if (database === undefined || database.startsWith('mysql://')) return null;
  return (
    <Panel
      title="Move to MySQL"
      className="narrow"
      actions={<Button onClick={() => setIsOpen(true)}>Move to MySQL</Button>}
    >
      <p>
        Copies all data to a MySQL or MariaDB server and switches to it at the next restart. The
        SQLite file is kept. On MySQL, a master has no player groups and no lists of known players.
      </p>
      {isOpen && (
        <FormDialog
          title="Move to MySQL"
          values={{ host: '', port: 3306, username: '', password: '', database: 'quorvane' }}
          onSubmit={(body) => api.post<{ message: string }>('/config/migrate-to-mysql', body)}
          submitLabel="Copy the data"
          progress="Copying. A large database can take several minutes."
          success={({ message }) => message}
          onClose={() => setIsOpen(false)}
        >
          <FieldGroup>
            <TextField name="host" label="Host" required />
            <NumberField name="port" label="Port" required min={1} max={65_535} />
            <TextField name="username" label="User" required />
            <TextField name="password" label="Password" type="password" />
          </FieldGroup>
          <TextField
            name="database"
            label="Database name"
            required
            hint="It is created if necessary, and must not hold data yet."
          />
        </FormDialog>
      )}
    </Panel>
  );
}
