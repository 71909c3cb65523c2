import { Component, type ReactNode } from 'react';

import { errorMessage } from '../api/client';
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
    return (
      <Notice tone="danger" action={<Button onClick={() => location.reload()}>Reload</Button>}>
        This page could not be shown: {errorMessage(this.state.error)}
      </Notice>
    );
  }
}
