/** Whether users of this homeserver are online, and when they last were. */
import { BoundedMap } from '@tarvesk/basics';
import { MAX_DEVICE_ID } from '@tarvesk/wire';
import type { PrivacySettings } from '../store/index.ts';
import type { PresenceNeeds, PresenceView } from './types.ts';

/** A device in use reports every 40 seconds, and counts as active for this long. */
const ACTIVE_TTL = 75_000;
const MAX_DEVICES = 20;
/** How many users are remembered. Clients may ask for any number of users who don't exist. */
const MAX_REMEMBERED_USERS = 100_000;

const HIDDEN: PresenceView = { online: false, lastSeen: 0, hidden: true };
export const UNKNOWN: PresenceView = { online: false, lastSeen: 0, unknown: true };

export function createLocalPresence({ store, live, now }: PresenceNeeds) {
  /** By user and device, when the device last reported that it is in use. 0 once it has gone to the background. */
  const lastActive = new Map<string, Map<string, number>>();
  const _presClient = new BoundedMap<string, boolean>({ max: MAX_REMEMBERED_USERS });
  const flagKey = (userId: string) => `presc:${userId}` as const;

  /** Whether the user's clients report when they are in use. Older clients count as in use while they are connected. */
  function isPresenceClient(userId: string): boolean {
    if (lastActive.has(userId)) return true;
    const known = _presClient.get(userId);
    if (known !== undefined) return known;
    let flagged = false;
    try {
      flagged = Boolean(store._meta(flagKey(userId)));
    } catch {
      // The database can't be read. Until the client's next report, the user counts as online while a socket is open.
    }
    _presClient.set(userId, flagged);
    return flagged;
  }

  function markPresenceClient(userId: string): void {
    if (_presClient.get(userId)) return;
    _presClient.set(userId, true);
    try {
      store._meta(flagKey(userId), '1');
    } catch {
      // The database can't be written. After a restart, the client's next report notes it again.
    }
  }

  const isActive = (at: number): boolean => at > 0 && now() - at < ACTIVE_TTL;

  /** Notes that a device is in use, or that it has gone to the background. */
  function markActive(userId: string, deviceKey: string, active: boolean): void {
    markPresenceClient(userId);
    const devices = lastActive.get(userId) ?? new Map<string, number>();
    lastActive.set(userId, devices);
    const key = deviceKey.length > MAX_DEVICE_ID ? '_' : deviceKey || '_';
    if (active || devices.get(key)) store.setLastSeen(userId, now());
    devices.set(key, active ? now() : 0);

    if (devices.size <= MAX_DEVICES) return;
    for (const [device, at] of devices) {
      if (devices.size <= MAX_DEVICES) return;
      if (!isActive(at)) devices.delete(device);
    }
  }

  const isOnline = (userId: string): boolean =>
    isPresenceClient(userId)
      ? [...(lastActive.get(userId)?.values() ?? [])].some(isActive)
      : live.isOpen(userId);

  function presenceOf(userId: string): PresenceView {
    const online = isOnline(userId);
    return { online, lastSeen: online ? now() : store.getLastSeen(userId) };
  }

  function choices(userId: string): Pick<PrivacySettings, 'lastSeen' | 'blocked'> {
    try {
      return store.getPrivacy(userId) ?? {};
    } catch {
      return {};
    }
  }
  const hides = (userId: string): boolean => choices(userId).lastSeen === 'nobody';

  return {
    isPresenceClient,
    markPresenceClient,
    markActive,
    presenceOf,
    /** A user's presence as the viewer may see it. The viewer is null when a homeserver asks for nobody in particular. */
    presenceView(userId: string, viewer: string | null): PresenceView {
      if (viewer && choices(userId).blocked?.includes(viewer)) return UNKNOWN;
      return hides(userId) ? HIDDEN : presenceOf(userId);
    },
    /** The `online` of `presenceView` alone. In a large room most users are away, and for them this reads no database. */
    isSeenOnline: (userId: string): boolean => isOnline(userId) && !hides(userId),
  };
}

export type LocalPresence = ReturnType<typeof createLocalPresence>;
