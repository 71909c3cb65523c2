import type { UseQueryResult } from '@tanstack/react-query';
import type { ReactNode } from 'react';

import { Button } from './button';

export type Tone = 'neutral' | 'info' | 'success' | 'warning' | 'danger';

export function Badge({ tone = 'neutral', children }: { tone?: Tone; children: ReactNode }) {
  return <span className={`badge tone-${tone}`}>{children}</span>;
}

interface NoticeProps {
  tone?: Tone;
  action?: ReactNode;
  children: ReactNode;
}

export function Notice({ tone = 'info', action, children }: NoticeProps) {
  return (
    <div className={`notice tone-${tone}`}>
      <div role={tone === 'danger' ? 'alert' : 'status'}>{children}</div>
      {action && <div className="row">{action}</div>}
    </div>
  );
}

export function Loading({ children = 'Loading…' }: { children?: ReactNode }) {
  return (
    <div className="placeholder loading" role="status">
      <span className="spinner" /> {children}
    </div>
  );
}

// Says what to do, or why nothing can appear here.
export function Empty({ children }: { children: ReactNode }) {
  return <div className="placeholder">{children}</div>;
}

interface QueryProps<T> {
  query: UseQueryResult<T>;
  children: (data: T) => ReactNode;
}

// The loading and error states of a query. When a reload fails, the old data stays below the error.
export function Query<T>({ query, children }: QueryProps<T>) {
  if (query.isPending) return <Loading />;
  const retry = (
    <Button small busy={query.isFetching} onClick={() => query.refetch()}>
      Try again
    </Button>
  );
  return (
    <>
      {query.error && (
        <Notice tone="danger" action={retry}>
          {query.error.message}
        </Notice>
      )}
      {query.data !== undefined && children(query.data)}
    </>
  );
}
