import { isHex64, randomHex } from '@tarvesk/crypto/bytes';
import type { StoreCore } from './core.ts';

/** A secret that the server makes once and keeps from then on. */
export function keptSecret(
  store: Pick<StoreCore, '_meta'>,
  key: 'backup:key' | 'networks-key' | 'relaySecret',
): string {
  const known = store._meta(key);
  if (isHex64(known)) return known;
  const made = randomHex(32);
  store._meta(key, made);
  return made;
}
