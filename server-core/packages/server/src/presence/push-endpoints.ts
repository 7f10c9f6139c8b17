/** Where the phones of this server's users can be woken: each has chosen a push distributor, and tells its address. */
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
  /** When it was registered. */
  ts: number;
}

/** By device id. */
type SavedEndpoints = Map<string, SavedEndpoint>;

/** A client can invent any number of device ids. */
const MAX_DEVICES = 32;
const MAX_CACHED_USERS = 20_000;
/** Here older versions keep the endpoints of all users, in one text. */
const OLDER_KEY = 'push:endpoints';

/** Throws an `AppError` for an address that must not be called. */
export function assertEndpoint(endpoint: string, allowPrivate: boolean): void {
  if (endpoint.length > MAX_ADDRESS) throw refusal('endpoint слишком длинный');
  const url = URL.parse(endpoint);
  if (!url) throw refusal('Некорректный endpoint');
  if (url.protocol !== 'https:') throw refusal('endpoint должен быть https');
  // This finds private numbers only. A host name is checked when it is connected to.
  if (!allowPrivate && isPrivateLiteral(url)) throw refusal('Некорректный endpoint');
}

export function createPushEndpoints(store: Pick<Store, '_meta'>, now: () => number) {
  /** Endpoints are looked up for every message, and most users have none. */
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
      // Phones register at every start.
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

    /** For an account that ends. An older version, if the operator goes back to one, would wake its phones again. */
    forgetOlder(userId: string): void {
      const older = Object.entries(fieldsOf(parseJson(store._meta(OLDER_KEY) ?? '')));
      const others = older.filter(([key]) => !key.startsWith(`${userId}\0`));
      if (others.length < older.length) store._meta(OLDER_KEY, JSON.stringify(Object.fromEntries(others)));
    },
  };
}
