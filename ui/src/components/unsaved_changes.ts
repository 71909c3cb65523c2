import { useEffect } from 'react';
import { type BrowserLocationHook, useBrowserLocation } from 'wouter/use-browser-location';

// One entry for each editor with unsaved changes.
const editors = new Set<object>();
let editorUrl = new URL(location.href);

export const discardQuestion = 'Discard your unsaved changes?';

// Asks the user if there are unsaved changes. Returns whether to go ahead.
export function confirmDiscard(): boolean {
  return editors.size === 0 || confirm(discardQuestion);
}

// Warns before links, the back button or closing the tab discard the changes.
export function useUnsavedChanges(hasChanges: boolean) {
  useEffect(() => {
    if (!hasChanges) return;
    const editor = {};
    editors.add(editor);
    editorUrl = new URL(location.href);
    return () => void editors.delete(editor);
  }, [hasChanges]);
}

// The router's location. A component navigates only from the page for which it was last rendered:
// an answer that arrives after the user has left that page must not take them elsewhere.
export const useGuardedLocation: BrowserLocationHook = () => {
  const [path, navigate] = useBrowserLocation();
  const guarded: typeof navigate = (to, options) => {
    if (location.pathname !== path) return;
    // Changing only the query string keeps the page, and so the changes.
    const staysOnPage = new URL(to, location.href).pathname === path;
    if (staysOnPage || confirmDiscard()) navigate(to, options);
  };
  return [path, guarded];
};

addEventListener('beforeunload', (event) => {
  if (editors.size > 0) event.preventDefault();
});

// The back button cannot be cancelled, so the address is restored before the router sees the event.
addEventListener('popstate', (event) => {
  if (location.pathname === editorUrl.pathname || confirmDiscard()) return;
  event.stopImmediatePropagation();
  history.pushState(null, '', editorUrl);
});
