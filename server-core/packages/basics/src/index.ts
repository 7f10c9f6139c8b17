export * from './app-error.ts';
export * from './bounded-map.ts';
export * from './every.ts';
export * from './held-bytes.ts';
export * from './pieces.ts';
export * from './token-buckets.ts';
export * from './within.ts';
