import { useState } from 'react';

import { api } from '../../api/client';
import { restartReason } from '../../api/config';
import { useGet } from '../../api/queries';
import { RestartButton } from '../../app/restart';
import { ActionButton } from '../../components/button';
import { ConfirmButton } from '../../components/confirm';
import { Time, formatBytes } from '../../components/format';
import { Facts, Panel } from '../../components/page';
import { Notice, Query } from '../../components/states';

interface VersionInfo {
  version: string;
  build_hash: string;
  platform: string;
  channel: string;
}

interface Update {
  latest_version: string;
  latest_build_hash: string;
  released_at: string;
  download_size: number;
}

type UpdateCheck = { update_available: false } | ({ update_available: true } & Update);

export function Version() {
  const version = useGet<VersionInfo>('/version');
  const [check, setCheck] = useState<UpdateCheck | null>(null);
  return (
    <Panel
      title="Version"
      className="narrow"
      actions={
        <>
          <ActionButton
            action={async () => setCheck(await api.post<UpdateCheck>('/version/check'))}
          >
            Check for updates
          </ActionButton>
          <RestartButton label="Restart" />
        </>
      }
    >
      <Query query={version}>
        {({ version, build_hash, platform, channel }) => (
          <Facts
            items={{
              Version: version,
              Build: <code>{build_hash}</code>,
              Platform: platform,
              Channel: channel,
            }}
          />
        )}
      </Query>
      {check?.update_available === false && (
        <Notice tone="success">This is the latest build of its channel.</Notice>
      )}
      {check?.update_available && <UpdateOffer update={check} onInstalled={() => setCheck(null)} />}
    </Panel>
  );
}

function UpdateOffer({ update, onInstalled }: { update: Update; onInstalled: () => void }) {
  const install = (
    <ConfirmButton
      label="Install"
      button={{ variant: 'primary' }}
      title={`Install ${update.latest_version}?`}
      confirmLabel="Install"
      progress={`Downloading ${formatBytes(update.download_size)}…`}
      onConfirm={() => api.post<{ status: string; message: string }>('/version/update')}
      success={({ message }) => message}
      onDone={({ status }) => {
        if (status === 'applied')
          restartReason.set('An update is installed and starts with the next restart.');
        onInstalled();
      }}
    >
      Build {update.latest_build_hash} replaces the executable. The current build keeps running
      until you restart.
    </ConfirmButton>
  );
  return (
    <Notice action={install}>
      Version {update.latest_version} is available, released{' '}
      <Time value={update.released_at} relative />.
    </Notice>
  );
}
