/** The two key derivations of a ratchet session. */
import { hkdf, hmac } from '../../primitives.ts';

const MESSAGE_KEY = Uint8Array.of(1);
const NEXT_CHAIN_KEY = Uint8Array.of(2);

export function kdfRootKey(
  rootKey: Uint8Array,
  dhOut: Uint8Array,
): { rootKey: Uint8Array; chainKey: Uint8Array } {
  const output = hkdf(dhOut, rootKey, 'tarvesk/root', 64);
  return { rootKey: output.slice(0, 32), chainKey: output.slice(32) };
}

export const kdfChainKey = (chainKey: Uint8Array): { messageKey: Uint8Array; nextChainKey: Uint8Array } => ({
  messageKey: hmac(chainKey, MESSAGE_KEY),
  nextChainKey: hmac(chainKey, NEXT_CHAIN_KEY),
});
