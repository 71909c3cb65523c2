import { useGet, useGroups } from '../../api/queries';
import { Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';

interface Command {
  syntax: string;
  description: string;
  level: string;
  plugin: string;
}

// The admin levels that the API calls by these names. Some are the names of other groups.
const levels: Record<string, number> = {
  Guest: 0,
  User: 1,
  Mod: 20,
  Admin: 40,
  'Senior Admin': 60,
  'Super Admin': 80,
};

export function Commands() {
  const search = useSearchText();
  const groups = useGroups();
  const lowestGroup = (command: Command) =>
    groups.find(({ level }) => level >= levels[command.level])?.name ?? '';
  const query = useGet<{ commands: Command[] }>('/commands');
  return (
    <Panel
      description="Start a command with ! for a private answer, @ to answer everyone, or & for large text."
      actions={<SearchBox label="Search commands" />}
    >
      <Query query={query}>
        {({ commands }) => (
          <Table
            label="Chat commands"
            stacked
            rows={commands.filter((each) =>
              matchesSearch(search, each.syntax, each.description, lowestGroup(each), each.plugin),
            )}
            rowKey={(_, index) => index}
            empty="No command matches."
            columns={[
              { header: 'Command', cell: (command) => <code>{command.syntax}</code> },
              { header: 'Description', kind: 'main', cell: (command) => command.description },
              { header: 'Lowest group', cell: (command) => <Badge>{lowestGroup(command)}</Badge> },
              { header: 'Plugin', kind: 'detail', cell: (command) => command.plugin },
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}
