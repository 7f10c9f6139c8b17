/** How a room's home tells its participants what happened, here or through their own homeservers. */
import type { RealtimeFrame } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import type { Live } from '../realtime/index.ts';
import { participantsOf, type RoomRecord } from '../rooms/index.ts';
import { publicView } from '../rooms/view.ts';
import type { Rules } from '../rules.ts';
import { createAwayEvents } from './away-events.ts';

export interface RoomEvents {
  /** `durable` asks the user's server to keep the event until the user's devices have it. */
  notifyUser(userId: string, event: RealtimeFrame, options?: { durable?: boolean }): void;
  /** Gives how many of them live here. */
  notifyUsers(userIds: Iterable<string>, event: RealtimeFrame): number;
  /** The room's current view to every participant. */
  broadcastRoomSettings(room: RoomRecord): void;
}

interface EventNeeds {
  rules: Pick<Rules, 'isOurDomain' | 'domainOf'>;
  live: Pick<Live, 'notifyEvent'>;
  federation: Pick<Federation, 'federationPost'>;
}

function stateOf(event: RealtimeFrame): string | undefined {
  if (event.type === 'room-settings') return event.roomId;
  return event.type === 'channel-reaction' ? JSON.stringify([event.roomId, event.msgId]) : undefined;
}

export function createRoomEvents({ rules, live, federation }: EventNeeds): RoomEvents {
  const sendAway = createAwayEvents(federation);

  function notifyUsers(userIds: Iterable<string>, event: RealtimeFrame, durable = false): number {
    let here = 0;
    const away = new Map<string, string[]>();
    for (const userId of userIds) {
      const domain = rules.domainOf(userId);
      if (!domain) continue;
      if (rules.isOurDomain(domain)) {
        live.notifyEvent(userId, event);
        here++;
        continue;
      }
      const users = away.get(domain);
      if (users) users.push(userId);
      else away.set(domain, [userId]);
    }
    if (away.size > 0) {
      const sent = { ev: event, bytes: JSON.stringify(event).length, durable, stateOf: stateOf(event) };
      for (const [domain, users] of away) sendAway(domain, users, sent);
    }
    return here;
  }

  return {
    notifyUser: (userId, event, { durable } = {}) => void notifyUsers([userId], event, durable),
    notifyUsers: (userIds, event) => notifyUsers(userIds, event),
    broadcastRoomSettings: (room) =>
      void notifyUsers(participantsOf(room), {
        type: 'room-settings',
        roomId: room.id,
        room: publicView(room),
      }),
  };
}
