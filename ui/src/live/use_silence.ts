import { useEffect, useState } from 'preact/hooks';

import { type Api, ApiError } from '../api';

const askEvery = 5_000;

// Whether the game server has stopped answering the bot, which then shows players who may be gone
// and sends what nobody gets. Every game server knows its map, so an empty answer is silence.
export function useSilence(api: Api, isConnected: boolean) {
  const [unanswered, setUnanswered] = useState(0);

  useEffect(() => {
    if (!isConnected) return;
    const ask = async () => {
      const answers = await gameAnswers(api);
      setUnanswered((before) => (answers ? 0 : before + 1));
    };
    ask();
    const timer = setInterval(ask, askEvery);
    return () => clearInterval(timer);
  }, [api, isConnected]);

  return unanswered > 1; // one answer may get lost, or be late while a map is loaded
}

async function gameAnswers(api: Api) {
  try {
    return (await api.get<{ raw: string }>('/server/cvar/mapname')).raw !== '';
  } catch (error) {
    return !(error instanceof ApiError && error.status === 500);
  }
}
