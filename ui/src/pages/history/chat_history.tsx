import { useIsMaster } from '../../api/queries';
import { useServerQuery, useServerSource } from '../../api/server_source';
import type { ChatMessage } from '../../api/types';
import { Button, IconButton } from '../../components/button';
import { Time } from '../../components/format';
import { GameText } from '../../components/game_text';
import { Panel } from '../../components/page';
import { SearchBox, positiveInteger, useSearchText, useUrlParams } from '../../components/paging';
import { PlayerLink } from '../../components/player_link';
import { Badge, Query } from '../../components/states';
import { Table } from '../../components/table';

const pageSize = 50;
const channelLabels: Record<string, string> = { TEAM: 'Team', PM: 'Private' };

export function ChatTable({ messages, empty }: { messages: ChatMessage[]; empty: string }) {
  return (
    <Table
      label="Chat messages"
      stacked
      rows={messages}
      rowKey={(message) => message.id}
      empty={empty}
      columns={[
        { header: 'Time', kind: 'detail', cell: (message) => <Time value={message.time_add} /> },
        {
          header: 'Player',
          cell: (message) => <PlayerLink id={message.client_id} name={message.client_name} />,
        },
        {
          header: 'Message',
          kind: 'main',
          cell: ({ channel, message }) => (
            <>
              {channelLabels[channel] && <Badge>{channelLabels[channel]}</Badge>}{' '}
              <GameText text={message} />
            </>
          ),
        },
      ]}
    />
  );
}

export function ChatHistory() {
  const [params, update] = useUrlParams();
  const canFilter = useServerSource().serverId === null;
  const isMaster = useIsMaster();
  const query = useSearchText();
  const player = positiveInteger(params.get('player'));
  const before = positiveInteger(params.get('before'));
  const filter = { limit: pageSize + 1, query, client_id: player, before_id: before };
  const chat = useServerQuery(['chat', filter], (source) => source.chat(filter), {
    keepPrevious: true,
  });

  const showBefore = (id?: number) => {
    update({ before: id });
    scrollTo(0, 0);
  };
  const noChat = isMaster
    ? 'The master has stored no chat messages.'
    : 'Chat appears here while the chatlogger plugin is enabled.';

  return (
    <Panel
      description={isMaster && 'A master cannot tell team chat from public chat.'}
      actions={
        canFilter && (
          <>
            <SearchBox label="Search messages" resets="before" />
            {player && (
              <span className="row">
                Only <PlayerLink id={player} />
                <IconButton
                  small
                  icon="close"
                  label="Show all players"
                  onClick={() => update({ player: undefined, before: undefined })}
                />
              </span>
            )}
          </>
        )
      }
    >
      <Query query={chat}>
        {(messages) => (
          <>
            <ChatTable
              messages={messages.slice(0, pageSize)}
              empty={query || player ? 'No message matches.' : noChat}
            />
            {(before || messages.length > pageSize) && (
              <nav className="pager" aria-label="Pages">
                <span />
                <Button small disabled={!before} onClick={() => showBefore()}>
                  Newest
                </Button>
                <Button
                  small
                  disabled={messages.length <= pageSize}
                  onClick={() => showBefore(messages[pageSize - 1].id)}
                >
                  Older
                </Button>
              </nav>
            )}
          </>
        )}
      </Query>
    </Panel>
  );
}
