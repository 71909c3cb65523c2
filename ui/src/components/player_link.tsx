import { useQuery } from '@tanstack/react-query';
import { Link } from 'wouter';

import { api } from '../api/client';
import { useServerSource } from '../api/server_source';
import type { PlayerDetail } from '../api/types';
import { PlayerName } from './game_text';

// A player's name, linked to their page. Without `name` it is looked up by id. A managed server has
// its own player ids, so there it is plain text.
export function PlayerLink({ id, name }: { id: number; name?: string }) {
  const isKnownHere = useServerSource().serverId === null && id > 0;
  const storedName = useQuery({
    queryKey: ['player-name', id],
    queryFn: async () => (await api.get<PlayerDetail>(`/players/${id}`)).client.name,
    enabled: isKnownHere && name === undefined,
    staleTime: 'static',
  });
  const text = <PlayerName name={name ?? ((isKnownHere && storedName.data) || `Player ${id}`)} />;
  return isKnownHere ? <Link to={`~/players/${id}`}>{text}</Link> : text;
}
