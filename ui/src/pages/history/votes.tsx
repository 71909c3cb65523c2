import { useGet } from '../../api/queries';
import { Time } from '../../components/format';
import { GameText } from '../../components/game_text';
import { Panel } from '../../components/page';
import { SearchBox, matchesSearch, useSearchText } from '../../components/paging';
import { PlayerLink } from '../../components/player_link';
import { Query } from '../../components/states';
import { Table } from '../../components/table';

interface Vote {
  id: number;
  client_id: number;
  client_name: string;
  vote_type: string;
  vote_data: string;
  time_add: string;
}

const limit = 100; // the most that the API returns

export function Votes() {
  const search = useSearchText();
  const query = useGet<{ votes: Vote[] }>('/votes', { limit });
  return (
    <Panel actions={<SearchBox label={`Search the last ${limit} votes`} />}>
      <Query query={query}>
        {({ votes }) => (
          <Table
            label="Votes"
            stacked
            rows={votes.filter((vote) =>
              matchesSearch(search, vote.client_name, vote.vote_type, vote.vote_data),
            )}
            rowKey={(vote) => vote.id}
            empty={
              search
                ? 'No vote matches.'
                : 'Votes appear here while the callvote plugin is enabled.'
            }
            columns={[
              { header: 'Time', kind: 'detail', cell: (vote) => <Time value={vote.time_add} /> },
              {
                header: 'Called by',
                cell: (vote) => <PlayerLink id={vote.client_id} name={vote.client_name} />,
              },
              {
                header: 'Vote',
                kind: 'main',
                cell: (vote) => <GameText text={`${vote.vote_type} ${vote.vote_data}`} />,
              },
            ]}
          />
        )}
      </Query>
    </Panel>
  );
}
