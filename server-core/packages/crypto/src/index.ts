/** End-to-end cryptography for the client library: functions without input, output or state of their own. */

export * from './blobs/segmented.ts';
export * from './blobs/segments.ts';
export * from './blobs/whole.ts';
export * from './bytes.ts';
export * from './canonical-json.ts';
export * from './epoch-keys.ts';
export * from './group-lock.ts';
export type { DhPair } from './identity/dh-pair.ts';
export * from './identity/identity.ts';
export * from './identity/pgp.ts';
export * from './identity/prekeys.ts';
export * from './mnemonic.ts';
export * from './next-turn.ts';
export * from './password-keys.ts';
export * from './sealed-box.ts';
export * from './sealed-json.ts';
export { RatchetSession } from './sessions/ratchet/session.ts';
export type { RatchetSessionState } from './sessions/ratchet/state.ts';
export * from './sessions/ratchet/wire.ts';
export * from './sessions/setup.ts';
export * from './signed-document.ts';
