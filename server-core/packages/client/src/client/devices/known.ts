/** Keeps the last verified devices of each user. They stay in use while the homeserver can't be asked. */
import type { Client } from '../types/client.ts';
import type { Device } from './types.ts';

/** The saved state keeps this many device lists, the last ones that were read. Each takes some seven kilobytes. */
const SAVED_LISTS = 300;

export interface KnownDevices {
  devs: Device[];
  /** When the homeserver was last asked, in ms. 0: it has to be asked before the next use. */
  at: number;
  /** No answer has ever come, so nobody knows whether the user has devices. */
  isUnknown?: true;
}

export type SavedDevices = Record<string, Device[]>;

/** Each one-time prekey serves a single handshake. For the next one the homeserver hands out another. */
const withoutPreKeys = ({ deviceId, bundle }: Device): Device => ({
  deviceId,
  bundle: { ...bundle, oneTimePreKeys: [] },
});

export function saveDevices(c: Client): SavedDevices | undefined {
  const known = Array.from(c.contacts, ([userId, { learnt }]) => ({ userId, ...learnt.devices }));
  known.sort((a, b) => (a.at ?? 0) - (b.at ?? 0));
  const lists = known.flatMap(({ userId, devs = [] }) => (devs.length > 0 ? { userId, devs } : []));
  if (lists.length === 0) return undefined;
  return Object.fromEntries(
    lists.slice(-SAVED_LISTS).map(({ userId, devs }) => [userId, devs.map(withoutPreKeys)]),
  );
}

/** Marks a user's known device list as outdated, unless it has `deviceId`. It stays in use until a new one has come. */
export function askAgain(c: Client, userId: string, deviceId?: string): void {
  const known = c.devices.learnt(userId).devices;
  if (known && !known.devs.some((device) => device.deviceId === deviceId)) known.at = 0;
}
