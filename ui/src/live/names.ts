import type { GameEvent } from '../feed';
import type { Player } from './use_live';

export function displayName(player: Player) {
  return player.current_name || player.name;
}

// With the name under which the player was known before it.
export type NamedEvent = GameEvent & { old_name: string | null };

// Who is in which slot as far as the events have told: the bot's own list runs ahead of them.
export class Names {
  private readonly bySlot = new Map<number, string>();
  private isNew = true;

  // Takes over who was there when the feed began.
  begin(players: Player[]) {
    if (!this.isNew) return;
    this.isNew = false;
    for (const player of players) this.bySlot.set(Number(player.cid), displayName(player));
  }

  // The event with the names that belong to it: the bot has forgotten those who have left since.
  // Null when it tells nothing new: the game connects and names everybody anew at a new map.
  add(event: GameEvent): NamedEvent | null {
    const old_name = this.nameOf(event.client_id);
    const named = {
      ...event,
      old_name,
      client_name: event.client_name ?? old_name,
      target_name: event.target_name ?? this.nameOf(event.target_id),
    };
    const slot = event.client_id;
    if (slot === null) return named;
    switch (event.type) {
      case 'EVT_CLIENT_CONNECT':
        if (old_name !== null) return null;
        this.bySlot.set(slot, event.client_name ?? '');
        break;
      case 'EVT_CLIENT_NAME_CHANGE':
        if (old_name === event.data) return null;
        this.bySlot.set(slot, String(event.data));
        break;
      case 'EVT_CLIENT_DISCONNECT':
        this.bySlot.delete(slot);
        named.client_name = old_name ?? event.client_name; // another may have his slot by now
    }
    return named;
  }

  private nameOf(slot: number | null) {
    return slot === null ? null : (this.bySlot.get(slot) ?? null);
  }
}
