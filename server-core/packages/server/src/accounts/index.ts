/** Who has an account here, and how they prove it. */
export * from './lockout.ts';
export * from './password.ts';
export * from './tokens.ts';
export * from './user-id.ts';
