/** Derives own epoch keys for a contact. With them the contact can't read what others are sent. */
import { ekDeriveFor, ekIdFor } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';

/** Names for which a contact's keys were derived: the user id, and in earlier releases the id with a compared root key. */
function namesOf(c: Client, peer: string): string[] {
  const { root, former } = c.devices.known(peer);
  return [peer, ...[root, ...former].map((one) => `${peer}|${one}`)];
}

/** The forms of an own key that a contact may have got: one for each name that releases have used. */
export const allDerivedFor = (c: Client, key: EpochKey, peer: string): EpochKey[] =>
  namesOf(c, peer).map((name) => ekDeriveFor(key, name));

/** The derived key with this id. Only this one is computed, since a history asks for a key at each message. */
export function derivedAs(c: Client, key: EpochKey, id: string, peer: string): EpochKey | undefined {
  const name = namesOf(c, peer).find((one) => ekIdFor(key.id, one) === id);
  return name === undefined ? undefined : ekDeriveFor(key, name);
}
