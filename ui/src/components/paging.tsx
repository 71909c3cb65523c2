import { useEffect, useEffectEvent, useState } from 'react';
import { useLocation } from 'wouter';
import { useSearch } from 'wouter/use-browser-location';

import { Button } from './button';
import { formatNumber } from './format';

type Changes = Record<string, string | number | undefined>;

// The query string of the address, and a function that changes some of its keys. Empty values are
// removed. Every change returns to the first page unless it sets `page` itself.
export function useUrlParams() {
  const [, navigate] = useLocation();
  const params = new URLSearchParams(useSearch());
  const update = (changes: Changes, options?: { replace: boolean }) => {
    const next = new URLSearchParams(location.search);
    for (const [key, value] of Object.entries({ page: undefined, ...changes })) {
      if (value === undefined || value === '') next.delete(key);
      else next.set(key, String(value));
    }
    const query = next.toString();
    navigate(`~${location.pathname}${query && `?${query}`}`, options);
  };
  return [params, update] as const;
}

export function positiveInteger(text: string | null | undefined): number | undefined {
  return text && /^[1-9]\d{0,14}$/.test(text) ? Number(text) : undefined;
}

export interface Paging {
  page: number; // from 1
  limit: number;
  offset: number;
  setPage: (page: number) => void;
}

// The page number in the address.
export function usePaging(limit = 25): Paging {
  const [params, update] = useUrlParams();
  const page = positiveInteger(params.get('page')) ?? 1;
  const setPage = (next: number) => {
    update({ page: next > 1 ? next : undefined });
    scrollTo(0, 0);
  };
  return { page, limit, offset: (page - 1) * limit, setPage };
}

// Needs `total`, or `hasMore` where the API reports no total (ask for one row more than the limit).
export function Pager({
  paging,
  total,
  hasMore,
}: {
  paging: Paging;
  total?: number;
  hasMore?: boolean;
}) {
  const { page, limit, offset, setPage } = paging;
  const hasNext = total === undefined ? hasMore : offset + limit < total;
  if (page === 1 && !hasNext) return null;
  return (
    <nav className="pager" aria-label="Pages">
      <span className="quiet">
        {total === undefined || offset >= total
          ? `Page ${page}`
          : `${formatNumber(offset + 1)}–${formatNumber(Math.min(offset + limit, total))} of ${formatNumber(total)}`}
      </span>
      <Button small disabled={page === 1} onClick={() => setPage(page - 1)}>
        Previous
      </Button>
      <Button small disabled={!hasNext} onClick={() => setPage(page + 1)}>
        Next
      </Button>
    </nav>
  );
}

const typingDelay = 250;

// The text of the page's SearchBox.
export function useSearchText(): string {
  return useUrlParams()[0].get('q') ?? '';
}

// Writes its text to the `q` parameter of the address. `resets` names parameters that a new search
// makes obsolete.
export function SearchBox({ label, resets }: { label: string; resets?: string }) {
  const [, update] = useUrlParams();
  const current = useSearchText();
  const [draft, setDraft] = useState<string | null>(null);

  const commit = useEffectEvent((q: string) => {
    update(resets ? { q, [resets]: undefined } : { q }, { replace: true });
    setDraft(null);
  });
  useEffect(() => {
    if (draft === null) return;
    const timer = setTimeout(() => commit(draft), typingDelay);
    return () => clearTimeout(timer);
  }, [draft]);

  return (
    <input
      type="search"
      className="search"
      aria-label={label}
      placeholder={label}
      value={draft ?? current}
      onChange={(event) => setDraft(event.target.value)}
    />
  );
}

// For lists that are filtered in the browser.
export function matchesSearch(search: string, ...texts: string[]): boolean {
  const wanted = search.trim().toLowerCase();
  return texts.some((text) => text.toLowerCase().includes(wanted));
}
