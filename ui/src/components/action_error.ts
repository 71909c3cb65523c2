import { useEffect, useRef, useState } from 'react';

import { toast } from './toast';

// The error message of a component's action. One that arrives after the component is gone, because
// its dialog was closed during the request, is shown as a toast.
export function useActionError(): [string, (message: string) => void] {
  const [error, setError] = useState('');
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);
  return [error, (message) => (isMounted.current ? setError(message) : toast(message, 'danger'))];
}
