import { useGet } from '../../api/queries';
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

export function Commands() {
  const search = useSearchText();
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
              matchesSearch(search, each.syntax, each.description, each.level, each.plugin),
            )}
            rowKey={(_, index) => index}
            empty="No command matches."
            columns={[
              { header: 'Command', cell: (command) => <code>{command.syntax}</code> },
              { header: 'Description', kind: 'main', cell: (command) => command.description },
              { header: 'Lowest group', cell: (command) => <Badge>{command.level}</Badge> },
              { header: 'Plugin', kind: 'detail', cell: (command) => command.plugin },
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}
