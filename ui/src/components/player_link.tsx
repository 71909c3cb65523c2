import { useQuery } from '@tanstack/react-query';
import { Link } from 'wouter';

import { api } from '../api/client';
import type { PlayerDetail } from '../api/types';
import { PlayerName } from './game_text';

// A player's name, linked to their page. Without `name` it is looked up by id.
export function PlayerLink({ id, name }: { id: number; name?: string }) {
  const isStored = id > 0;
  const storedName = useQuery({
    queryKey: ['player-name', id],
    queryFn: async () => (await api.get<PlayerDetail>(`/players/${id}`)).client.name,
    enabled: isStored && name === undefined,
    staleTime: 'static',
  });
  const text = <PlayerName name={name ?? ((isStored && storedName.data) || `Player ${id}`)} />;
  return isStored ? <Link to={`~/players/${id}`}>{text}</Link> : text;
}
