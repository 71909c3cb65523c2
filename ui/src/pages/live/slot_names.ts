import type { GameEvent } from '../../api/feed';
import type { LivePlayer } from '../../api/server_source';

// An event together with the name that its player had before it.
export type NamedEvent = GameEvent & { old_name: string | null };

// Tracks the name in each slot in event order. The bot's player list cannot be used for this: it is
// ahead of the feed and no longer has players who left.
export class SlotNames {
  private readonly bySlot = new Map<number, string>();

  // Adds the players who were connected when the feed opened.
  seed(players: LivePlayer[]) {
    for (const { cid, name } of players) {
      if (!this.bySlot.has(Number(cid))) this.bySlot.set(Number(cid), name);
    }
  }

  // Fills in the event's names. Returns null for the connect and rename events that the game
  // repeats for every player at a map change.
  resolve(event: GameEvent): NamedEvent | null {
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
        named.client_name = old_name ?? event.client_name; // the slot may already be reused
    }
    return named;
  }

  private nameOf(slot: number | null) {
    return slot === null ? null : (this.bySlot.get(slot) ?? null);
  }
}
