import { useLocation } from 'wouter';

import { api } from '../../api/client';
import { type Hub, polling } from '../../api/fleet';
import { useGet } from '../../api/queries';
import { ConfirmButton } from '../../components/confirm';
import { Time, formatCount } from '../../components/format';
import { Page, Panel } from '../../components/page';
import { type RemovalResult, reportRemoval } from '../../components/removal_warnings';
import { Notice, Query } from '../../components/states';
import { Tabs } from '../../components/tabs';
import { UpdateSettingsForm, VersionPanel } from '../servers/updates';
import { ActionProgress } from './action_progress';
import type { HubBot } from './bot_forms';
import { Bots } from './bots';
import { Host, type HostInfo } from './host';
import { type HubResult, HubState, forgetAction, useHubState } from './hub_state';

interface HubDetail {
  hub: Hub;
  host_info: HostInfo | null;
  clients: HubBot[];
  installed_bots: number | null; // on the host, also without a record; null if not reported yet
}

export function HubPage({ id }: { id: number }) {
  const query = useGet<HubDetail>(`/hubs/${id}`, undefined, polling);
  const detail = query.data;
  return (
    <Page
      title={detail?.hub.name ?? 'Hub'}
      back={{ to: '~/hubs', label: 'Hubs' }}
      subtitle={
        detail && (
          <>
            <HubState hub={detail.hub} />{' '}
            {detail.installed_bots !== null && formatCount(detail.installed_bots, 'bot')}
          </>
        )
      }
    >
      <Query query={query}>{(detail) => <HubTabs {...detail} />}</Query>
    </Page>
  );
}

function HubTabs({ hub, host_info, clients, installed_bots }: HubDetail) {
  const state = useHubState(hub);
  const isOnline = state === 'Online';
  return (
    <>
      {state === 'Offline' && (
        <Notice tone="danger">
          The hub was last seen <Time value={hub.last_seen} relative />. It is offline, or busy with
          an installation that was started elsewhere.
        </Notice>
      )}
      <ActionProgress hubId={hub.id} />
      <Tabs
        label="Hub"
        tabs={[
          { path: '/host', label: 'Host', content: <Host hubId={hub.id} info={host_info} /> },
          {
            path: '/bots',
            label: 'Bots',
            content: <Bots hubId={hub.id} bots={clients} isOnline={isOnline} />,
          },
          {
            path: '/settings',
            label: 'Settings',
            content: <Settings hub={hub} botCount={installed_bots} isOnline={isOnline} />,
          },
        ]}
      />
    </>
  );
}

function Settings(props: { hub: Hub; botCount: number | null; isOnline: boolean }) {
  const { hub, botCount, isOnline } = props;
  const [, navigate] = useLocation();
  const base = `/hubs/${hub.id}`;
  const name = hub.name.trim() || `hub ${hub.id}`;
  const update = async () => {
    const { message, data } = await api.post<HubResult<{ response_type: string }>>(
      `${base}/force-update`,
    );
    // A failed check is reported as a successful action.
    if (data.response_type === 'Error') throw new Error(message);
    return message;
  };

  return (
    <>
      <VersionPanel
        subject="hub"
        base={base}
        version={hub.hub_version}
        build={hub.build_hash}
        isOnline={isOnline}
        update={update}
      />
      <UpdateSettingsForm base={base} settings={hub} />
      <Panel
        title="Remove this hub"
        description="Uninstalls the hub with all bots and game servers on its host."
        className="narrow destructive"
        actions={
          <ConfirmButton
            danger
            label="Remove hub"
            title={`Remove ${name}?`}
            typedName={name}
            confirmLabel="Remove hub"
            progress="Uninstalling. This can take 90 seconds."
            onConfirm={() => api.delete<RemovalResult>(base)}
            onDone={(result) => {
              reportRemoval(
                result,
                'The hub’s record was deleted, and the hub was told to uninstall itself.',
              );
              forgetAction(hub.id);
              navigate('~/hubs');
            }}
          >
            This deletes everything installed on the host: the hub,{' '}
            {botCount === null ? 'its bots' : formatCount(botCount, 'bot')} and all game servers,
            with bans, statistics, maps and configuration. This cannot be undone. The servers stay
            in this master’s list, as offline, until you remove them.
            {!isOnline && ' If the hub does not answer, only its record on this master is deleted.'}
          </ConfirmButton>
        }
      >
        {null}
      </Panel>
    </>
  );
}
