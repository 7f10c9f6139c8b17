/** Tells who is online: users of this homeserver, users of others, and how many people of a room. */
import { createLocalPresence } from './local.ts';
import { createRemotePresence } from './remote.ts';
import { createRoomPresence } from './rooms.ts';
import type { PresenceNeeds } from './types.ts';

export { UNKNOWN } from './local.ts';
export { createPushWake, type PushWake } from './push-wake.ts';
export type * from './types.ts';

export function createPresence(needs: PresenceNeeds) {
  const { rules, now } = needs;
  const local = createLocalPresence(needs);
  const { refreshRemotePresence, wasOnline, isOnlineNow, presenceAway } = createRemotePresence(needs);
  return {
    ...local,
    ...createRoomPresence({ rules, local, remote: { refreshRemotePresence, wasOnline }, now }),
    refreshRemotePresence,
    presenceAway,
    /** Whether a user is online, even if he hides it: a scheduled message may wait for that. */
    async peerOnline(peer: string): Promise<boolean> {
      if (!peer) return false;
      return rules.isLocal(peer) ? local.presenceOf(peer).online : isOnlineNow(peer);
    },
  };
}

export type Presence = ReturnType<typeof createPresence>;
