/** Small tools that run everywhere. */
export * from './address-try.ts';
export * from './app-error.ts';
export * from './at-random.ts';
export * from './bounded-map.ts';
export * from './chunks.ts';
export * from './error-codes.ts';
export * from './every.ts';
export * from './first-of.ts';
export * from './held-bytes.ts';
export * from './in-parallel.ts';
export * from './joined.ts';
export * from './json.ts';
export * from './owner-tree.ts';
export * from './pace.ts';
export * from './time.ts';
export * from './turns.ts';
export * from './within.ts';
