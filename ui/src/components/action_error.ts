import { useState } from 'react';

import { useIsMounted } from './is_mounted';
import { toast } from './toast';

// The error message of a component's action. One that arrives after the component is gone, because
// its dialog was closed during the request, is shown as a toast.
export function useActionError(): [string, (message: string) => void] {
  const [error, setError] = useState('');
  const isMounted = useIsMounted();
  return [error, (message) => (isMounted.current ? setError(message) : toast(message, 'danger'))];
}
