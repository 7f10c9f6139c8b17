/** The push addresses of this homeserver's users: at such an address a push distributor wakes the user's phone. */
import { BoundedMap, refusal } from '@tarvesk/basics';
import { isPrivateLiteral } from '@tarvesk/platform';
import { fieldsOf, listOf, MAX_ADDRESS, parseJson } from '@tarvesk/wire';
import type { Store } from '../store/index.ts';

export interface PushDevice {
  readonly userId: string;
  readonly deviceId: string;
  readonly endpoint: string;
}

interface SavedEndpoint {
  endpoint: string;
  /** Time of the registration, ms. */
  ts: number;
}

/** A user's push addresses by device id. */
type SavedEndpoints = Map<string, SavedEndpoint>;

/** The most push addresses for each user, the newest ones: a client can invent any number of device ids. */
const MAX_DEVICES = 32;
const MAX_CACHED_USERS = 20_000;
/** Under this key older versions of the homeserver keep the push addresses of all users, in one text. */
const OLDER_KEY = 'push:endpoints';

/** Throws when the homeserver must not send wake-ups to the address. */
export function assertEndpoint(endpoint: string, allowPrivate: boolean): void {
  if (endpoint.length > MAX_ADDRESS) throw refusal('endpoint слишком длинный');
  const url = URL.parse(endpoint);
  if (!url) throw refusal('Некорректный endpoint');
  if (url.protocol !== 'https:') throw refusal('endpoint должен быть https');
  // Only numeric addresses are checked here. The HTTP client checks those of a host name when it connects.
  if (!allowPrivate && isPrivateLiteral(url)) throw refusal('Некорректный endpoint');
}

export function createPushEndpoints(store: Pick<Store, '_meta'>, now: () => number) {
  /** Push addresses of the last users who were looked up, also where there are none. Every message asks for them. */
  const cache = new BoundedMap<string, readonly PushDevice[]>({ max: MAX_CACHED_USERS });

  const read = (userId: string): SavedEndpoints =>
    new Map(listOf(parseJson(store._meta(`wake:${userId}`) ?? '')) as [string, SavedEndpoint][]);

  function save(userId: string, endpoints: SavedEndpoints): void {
    cache.delete(userId);
    store._meta(`wake:${userId}`, JSON.stringify([...endpoints]));
  }

  return {
    of(userId: string): readonly PushDevice[] {
      const cached = cache.get(userId);
      if (cached) return cached;
      const devices = Array.from(read(userId), ([deviceId, { endpoint }]) => ({
        userId,
        deviceId,
        endpoint,
      }));
      cache.set(userId, devices);
      return devices;
    },

    add(userId: string, deviceId: string, endpoint: string): void {
      const endpoints = read(userId);
      // Phones register at every start. An address that has not changed isn't written again.
      if (endpoints.get(deviceId)?.endpoint === endpoint) return;
      endpoints.delete(deviceId);
      endpoints.set(deviceId, { endpoint, ts: now() });
      save(userId, new Map([...endpoints].slice(-MAX_DEVICES)));
    },

    remove(userId: string, isGone: (deviceId: string) => boolean): void {
      const endpoints = read(userId);
      const kept = new Map([...endpoints].filter(([deviceId]) => !isGone(deviceId)));
      if (kept.size < endpoints.size) save(userId, kept);
    },

    /** Removes an ended account from the list of older versions. One that is installed again would wake its phones. */
    forgetOlder(userId: string): void {
      const older = Object.entries(fieldsOf(parseJson(store._meta(OLDER_KEY) ?? '')));
      const others = older.filter(([key]) => !key.startsWith(`${userId}\0`));
      if (others.length < older.length) store._meta(OLDER_KEY, JSON.stringify(Object.fromEntries(others)));
    },
  };
}
