/**
 * Room events that lay on dead-drop nodes while newer ones came straight: devices show whatever they hear last, so an old
 * view of the room, an old text or an old removal would stay there.
 */
import { BoundedMap } from '@tarvesk/platform';
import { type Fields, fieldsOf } from '@tarvesk/wire';
import type { Sent } from '../federation/index.ts';

const MAX_KEPT = 50_000;
/** Ids of honest servers are far shorter. */
const MAX_KEY = 1000;
/** No packet lies on the nodes for longer. */
const KEPT_MS = 8 * 86_400_000;

/** What the event tells the state of; null for those that stand for themselves. A view also says that the user is in. */
function subjectOf({ type, roomId, msgId, post }: Fields): string | null {
  if (type === 'room-settings' || type === 'kicked') return `${roomId}`;
  if (type === 'channel-edit') return `${roomId} text ${fieldsOf(post).msgId}`;
  return type === 'channel-reaction' ? `${roomId} reactions ${msgId}` : null;
}

export function createLateRoomEvents(now: () => number) {
  const told = new BoundedMap<string, number>({ max: MAX_KEPT, ttlMs: KEPT_MS, now });
  return {
    /** Notes the event unless a newer one has been told already. Both times are of one clock, that of the room's home. */
    isOvertaken(to: string, event: Fields, sent: Sent | null): boolean {
      const subject = subjectOf(event);
      if (!subject || !sent) return false;
      const key = `${to} ${subject}`;
      if (key.length > MAX_KEY) return false;
      // What comes straight counts whatever its stamp says: the clock may have been set back.
      if (sent.isLate && sent.at < (told.get(key) ?? 0)) return true;
      told.set(key, sent.at);
      return false;
    },
  };
}
