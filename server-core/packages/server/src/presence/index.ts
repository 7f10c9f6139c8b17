/** Who is online: users of this server, users of others, and the participants of rooms. */
import { createLocalPresence } from './local.ts';
import { createRemotePresence } from './remote.ts';
import { createRoomPresence } from './rooms.ts';
import { createSignsOfLife } from './signs-of-life.ts';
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
    ...createSignsOfLife(needs),
    ...createRoomPresence({ rules, local, remote: { refreshRemotePresence, wasOnline }, now }),
    refreshRemotePresence,
    presenceAway,
    /** Whether a message that waits for the user may go out: always, for one who hides when he is here. */
    async peerOnline(peer: string): Promise<boolean> {
      if (!peer) return false;
      if (!rules.isLocal(peer)) return isOnlineNow(peer);
      const { online, hidden } = local.presenceView(peer, null);
      return online || hidden === true;
    },
  };
}

export type Presence = ReturnType<typeof createPresence>;
