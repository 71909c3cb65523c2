import { type RefObject, useEffect, useRef } from 'react';

// Whether the component still exists, for an answer that can arrive after its dialog was closed.
export function useIsMounted(): RefObject<boolean> {
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);
  return isMounted;
}
