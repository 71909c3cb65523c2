import { useIsMaster } from '../../api/queries';
import { useServerSource } from '../../api/server_source';
import { useIsAdmin } from '../../api/session';
import { Page } from '../../components/page';
import { Tabs } from '../../components/tabs';
import { AuditLog } from './audit_log';
import { ChatHistory } from './chat_history';
import { Bans } from './penalties';
import { Votes } from './votes';

// Bots report no votes to a master, and a master records no audit entries for a server.
export default function HistoryPage() {
  const isAdmin = useIsAdmin();
  const isMaster = useIsMaster();
  const isManaged = useServerSource().serverId !== null;
  return (
    <Page title="History">
      <Tabs
        label="History"
        tabs={[
          { path: '/bans', label: 'Bans', content: <Bans /> },
          { path: '/chat', label: 'Chat', content: <ChatHistory /> },
          { path: '/votes', label: 'Votes', content: <Votes />, hidden: isMaster },
          {
            path: '/audit-log',
            label: 'Audit log',
            content: <AuditLog />,
            hidden: !isAdmin || isManaged,
          },
        ]}
      />
    </Page>
  );
}
