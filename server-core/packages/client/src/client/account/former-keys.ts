/** Keys that the account had before it got the present ones. What was sealed or registered under them is still the user's. */
import { hexToBytes } from '@tarvesk/crypto/bytes';
import type { Client } from '../types/client.ts';

export const formerIdentityKeys = (c: Client): Uint8Array[] =>
  c.formerKeys.map(({ identityKey }) => hexToBytes(identityKey.priv)).reverse();

/** What the first of the keys gives that opens it. `keys`: the present one first, whose failure is raised. */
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
