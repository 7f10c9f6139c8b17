/**
 * Devices show whatever they hear last of a room, so an old view of it, an old text or an old removal that comes late would
 * stay there.
 */
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { createOvertaken, type Sent } from '../federation/index.ts';

/** What the event tells the state of; null for those that stand for themselves. A view also says that the user is in. */
function subjectOf({ type, roomId, msgId, post }: Fields): string | null {
  if (type === 'room-settings' || type === 'kicked') return `${roomId}`;
  if (type === 'channel-edit') return `${roomId} text ${fieldsOf(post).msgId}`;
  return type === 'channel-reaction' ? `${roomId} reactions ${msgId}` : null;
}

export function createLateRoomEvents(now: () => number) {
  const isOvertaken = createOvertaken(now);
  return {
    isOvertaken(to: string, event: Fields, sent: Sent | null): boolean {
      const subject = subjectOf(event);
      return subject !== null && isOvertaken(`${to} ${subject}`, sent);
    },
  };
}
