/** The last verified devices of each user: what a failed question leaves in use. */

import type { Client } from '../types/client.ts';
import type { Device } from './types.ts';

/** Of some two hundred users: friends before strangers, and then those who were read last. */
const SAVED_DEVICES = 600;

export interface KnownDevices {
  devs: Device[];
  /** When the homeserver was last asked, ms; 0: ask before the next use. */
  at: number;
  /** Nobody has ever told whether the user has devices. */
  isUnknown?: true;
}

export type SavedDevices = Record<string, Device[]>;

/** Prekeys serve a single handshake each, and the homeserver hands out the next. */
const withoutPreKeys = ({ deviceId, bundle }: Device): Device => ({
  deviceId,
  bundle: { ...bundle, oneTimePreKeys: [] },
});

export function saveDevices(c: Client): SavedDevices | undefined {
  let room = SAVED_DEVICES;
  const fits = ({ devs }: KnownDevices): boolean => {
    if (devs.length === 0 || devs.length > room) return false;
    room -= devs.length;
    return true;
  };
  const unknown = c.epoch.strangersAmong(c.contacts.keys());
  const rankOf = (userId: string): number => Number(unknown.has(userId));
  const known = Array.from(c.contacts, ([userId, { learnt }]) => ({
    userId,
    devs: [],
    at: 0,
    ...learnt.devices,
  }))
    .sort((a, b) => rankOf(a.userId) - rankOf(b.userId) || b.at - a.at)
    .filter(fits);
  if (known.length === 0) return undefined;
  return Object.fromEntries(known.map(({ userId, devs }) => [userId, devs.map(withoutPreKeys)]));
}

export const loadDevices = (saved: SavedDevices | null | undefined): Map<string, KnownDevices> =>
  new Map(Object.entries(saved ?? {}).map(([userId, devs]) => [userId, { devs, at: 0 }]));

/** The next reader asks the homeserver; until it answers, the known devices stay in use. */
export function askAgain(c: Client, userId: string): void {
  const known = c.devices.learnt(userId).devices;
  if (known) known.at = 0;
}
