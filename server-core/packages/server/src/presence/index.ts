/** Who is online: users of this server, users of others, and the participants of rooms. */
import type { Rules } from '../rules.ts';
import { createLocalPresence, type LocalPresenceOptions } from './local.ts';
import { createRemotePresence, type RemotePresenceOptions } from './remote.ts';
import { createRoomPresence } from './rooms.ts';
import { createSignsOfLife, type SignsOfLifeOptions } from './signs-of-life.ts';

export { UNKNOWN } from './local.ts';
export { createPushWake, type PushWake } from './push-wake.ts';
export type * from './types.ts';

type PresenceOptions = LocalPresenceOptions &
  RemotePresenceOptions &
  SignsOfLifeOptions & { rules: Pick<Rules, 'isLocal'> };

export function createPresence({ store, live, rules, federation, now }: PresenceOptions) {
  const local = createLocalPresence({ store, live, now });
  const { refreshRemotePresence, wasOnline, isOnlineNow, presenceAway } = createRemotePresence({
    rules,
    federation,
    now,
  });
  return {
    ...local,
    ...createSignsOfLife({ store, live, now }),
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
