import { useSyncExternalStore } from 'react';

// A value that lives outside React and re-renders the components that read it with useStore().
export class Store<T> {
  private readonly listeners = new Set<() => void>();

  constructor(private value: T) {}

  get = () => this.value;

  set(value: T) {
    this.value = value;
    for (const listener of this.listeners) listener();
  }

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };
}

// A store that is kept in localStorage and shared between tabs. Where localStorage is disabled or
// full, the value lasts until the page is closed.
export function persistentStore<T>(key: string, initial: T): Store<T> {
  const read = (): T => {
    try {
      return JSON.parse(localStorage.getItem(key) ?? 'null') ?? initial;
    } catch {
      return initial;
    }
  };
  const store = new Store(read());
  store.subscribe(() => {
    try {
      if (store.get() === initial) localStorage.removeItem(key);
      else localStorage.setItem(key, JSON.stringify(store.get()));
    } catch {
      // The value in memory is still valid.
    }
  });
  addEventListener('storage', (event) => event.key === key && store.set(read()));
  return store;
}

export function useStore<T>(store: Store<T>): T {
  return useSyncExternalStore(store.subscribe, store.get);
}
