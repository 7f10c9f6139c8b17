/** What other folders use of the accounts: user ids, passwords, tokens and the lockout. */
export * from './lockout.ts';
export * from './password.ts';
export * from './tokens.ts';
export * from './user-id.ts';
