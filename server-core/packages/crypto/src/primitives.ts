/** Cryptographic primitives by one set of names, whatever the runtime offers underneath. */
export * from '#primitives';
export type { KeyPair } from './primitives/types.ts';
