import { useServerQuery, useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { TextField } from '../../components/fields';
import { Form } from '../../components/form';
import { GameText } from '../../components/game_text';
import { Facts, Panel } from '../../components/page';
import { useUrlParams } from '../../components/paging';
import { Notice, Query } from '../../components/states';

const commonVariables = [
  'capturelimit',
  'fraglimit',
  'g_allowvote',
  'g_friendlyfire',
  'g_gametype',
  'g_gear',
  'g_gravity',
  'g_nextmap',
  'g_password',
  'sv_hostname',
  'sv_maxclients',
  'timelimit',
];

export function Variables() {
  const [params, update] = useUrlParams();
  const name = params.get('variable') ?? '';
  return (
    <Panel title="Server variables">
      <Form
        values={{ name }}
        onSubmit={async ({ name }) => update({ variable: name })}
        submitLabel="Read"
        transient
      >
        <TextField
          name="name"
          label="Variable"
          required
          pattern="\w{1,64}"
          title="Letters, digits and underscores"
          placeholder="g_gravity"
          suggestions={commonVariables}
        />
      </Form>
      {name && <Variable key={name} name={name} />}
    </Panel>
  );
}

function Variable({ name }: { name: string }) {
  const source = useServerSource();
  const isAdmin = useIsAdmin();
  const variable = useServerQuery(['cvar', name], (source) => source.getCvar(name));
  return (
    <Query query={variable}>
      {({ value, raw }) => {
        const exists = raw.includes('is:"');
        if (!isAdmin && exists) return <Facts items={{ [name]: <GameText text={value} /> }} />;
        return (
          <>
            {!exists && (
              <Notice tone="warning">The game server reported no value for {name}.</Notice>
            )}
            {isAdmin && (
              <Form
                values={{ value: exists ? value : '' }}
                onSubmit={({ value }) => source.setCvar(name, value)}
                submitLabel="Set"
                success={`The new value of ${name} was sent.`}
                transient
              >
                <TextField
                  name="value"
                  label={`Value of ${name}`}
                  pattern={'[^"]*'}
                  title="No double quotes"
                />
              </Form>
            )}
          </>
        );
      }}
    </Query>
  );
}
