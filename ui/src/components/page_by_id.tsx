import type { ComponentType } from 'react';
import { useParams } from 'wouter';

import { NotFound } from './page';
import { positiveInteger } from './paging';

// The content of a route with an `:id` parameter. The page starts afresh when the id changes.
export function PageById({ page: Page }: { page: ComponentType<{ id: number }> }) {
  const id = positiveInteger(useParams<{ id: string }>().id);
  return id ? <Page key={id} id={id} /> : <NotFound />;
}
