/** Who has an account here, and how they prove it. */
export { createLockout } from './lockout.ts';
export * from './password.ts';
export * from './tokens.ts';
export type * from './types.ts';
export * from './user-id.ts';
