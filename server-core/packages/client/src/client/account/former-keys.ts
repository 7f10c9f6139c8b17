/** The keys that the account had before the present ones. They still open what was sealed for them. */
import { hexToBytes } from '@tarvesk/crypto/bytes';
import type { Client } from '../types/client.ts';

export const formerIdentityKeys = (c: Client): Uint8Array[] =>
  c.formerKeys.map(({ identityKey }) => hexToBytes(identityKey.priv)).reverse();

/**
 * Tries one key after the other, and gives the first result. If none fits, the failure of the first key is raised, so
 * the present key comes first in `keys`.
 */
export async function openWithAny<Key, Result>(
  keys: readonly Key[],
  open: (key: Key, isFormer: boolean) => Promise<Result>,
): Promise<Result> {
  let failure: unknown;
  for (const [index, key] of keys.entries()) {
    try {
      return await open(key, index > 0);
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}
