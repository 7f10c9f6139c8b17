/** Own epoch keys as a contact gets them. */
import { ekDeriveFor, ekIdFor } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';

const nameUnder = (peer: string, root: string): string => `${peer}|${root}`;

/**
 * Another own device may have been shown somebody else in his place, and have given him this very key: what is written to a
 * compared contact needs the one that belongs to his root.
 */
export const derivedFor = (c: Client, key: EpochKey, peer: string): EpochKey =>
  ekDeriveFor(key, c.devices.isCompared(peer) ? nameUnder(peer, c.devices.rootOf(peer)) : peer);

/** By every name that the contact may have had on an own device. */
function namesOf(c: Client, peer: string): string[] {
  const { root, by, former } = c.devices.known(peer);
  const roots = [...(root ? [root] : []), ...(by === 'compared' ? former : [])];
  return [peer, ...roots.map((one) => nameUnder(peer, one))];
}

/** Every form in which an own device may have written to the contact who is known here. */
export const allDerivedFor = (c: Client, key: EpochKey, peer: string): EpochKey[] =>
  namesOf(c, peer).map((name) => ekDeriveFor(key, name));

/** The form with this id. Asked of all own keys for each message of a history, and only one is derived. */
export function derivedAs(c: Client, key: EpochKey, id: string, peer: string): EpochKey | undefined {
  const name = namesOf(c, peer).find((one) => ekIdFor(key.id, one) === id);
  return name === undefined ? undefined : ekDeriveFor(key, name);
}
