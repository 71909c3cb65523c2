import { useIsAdmin } from '../../api/session';
import { Page } from '../../components/page';
import { Rcon } from './rcon';
import { Variables } from './variables';
import './console.css';

export default function ConsolePage() {
  const isAdmin = useIsAdmin();
  return (
    <Page title="Console">
      <div className="console">
        {isAdmin && <Rcon />}
        <Variables />
      </div>
    </Page>
  );
}
