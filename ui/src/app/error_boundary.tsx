import { Component, type ReactNode, useEffect, useState } from 'react';

import { errorMessage } from '../api/client';
import { useGet } from '../api/queries';
import { Button } from '../components/button';
import { Notice } from '../components/states';

// Keeps a rendering error from blanking the whole window. The usual cause is an area that cannot be
// loaded, because the connection is down or an update has replaced its files.
export class ErrorBoundary extends Component<{ children: ReactNode }, { error?: unknown }> {
  state: { error?: unknown } = {};

  static getDerivedStateFromError(error: unknown) {
    return { error };
  }

  render() {
    if (!this.state.error) return this.props.children;
    return <Failure error={this.state.error} />;
  }
}

// Reloads the page by itself when a lost connection is back.
function Failure({ error }: { error: unknown }) {
  const { isSuccess, failureCount } = useGet('/setup/status', {}, { refetchInterval: 2_000 });
  const [wasLost, setWasLost] = useState(false);
  if (failureCount > 0 && !wasLost) setWasLost(true);
  const isBack = wasLost && isSuccess && failureCount === 0;
  useEffect(() => {
    if (isBack) location.reload();
  }, [isBack]);
  return (
    <Notice tone="danger" action={<Button onClick={() => location.reload()}>Reload</Button>}>
      This page could not be shown: {errorMessage(error)}
    </Notice>
  );
}
