/** Own epoch keys as a contact gets them. */
import { ekDeriveFor } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';

const nameUnder = (peer: string, root: string): string => `${peer}|${root}`;

/**
 * Another own device may have been shown somebody else in his place, and have given him this very key: what is written to a
 * compared contact needs the one that belongs to his root.
 */
export const derivedFor = (c: Client, key: EpochKey, peer: string): EpochKey =>
  ekDeriveFor(key, c.devices.isCompared(peer) ? nameUnder(peer, c.devices.rootOf(peer)) : peer);

/** Every form in which an own device may have written to the contact who is known here. */
export function allDerivedFor(c: Client, key: EpochKey, peer: string): EpochKey[] {
  const { root = '', by, former = [] } = c.contacts.get(peer) ?? {};
  const roots = [...(root ? [root] : []), ...(by === 'compared' ? former : [])];
  const names = [peer, ...roots.map((one) => nameUnder(peer, one))];
  return names.map((name) => ekDeriveFor(key, name));
}
