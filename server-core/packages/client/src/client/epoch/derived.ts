/** Own epoch keys as a contact gets them. */
import { ekDeriveFor, ekIdFor } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';

/** Keys are derived for the contact's user id. Earlier releases have derived those of compared contacts for id and root. */
function namesOf(c: Client, peer: string): string[] {
  const { root, former } = c.devices.known(peer);
  return [peer, ...[root, ...former].map((one) => `${peer}|${one}`)];
}

/** All keys that are derived from this one for the contact, one for each name that releases have used. */
export const allDerivedFor = (c: Client, key: EpochKey, peer: string): EpochKey[] =>
  namesOf(c, peer).map((name) => ekDeriveFor(key, name));

/** The derived key with this id. In a history all own keys are asked for each message, so only the right one is computed. */
export function derivedAs(c: Client, key: EpochKey, id: string, peer: string): EpochKey | undefined {
  const name = namesOf(c, peer).find((one) => ekIdFor(key.id, one) === id);
  return name === undefined ? undefined : ekDeriveFor(key, name);
}
