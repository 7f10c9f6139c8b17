/** Session tokens, and the form in which the database keeps them. */
import { hash } from 'node:crypto';
import { randomHex } from '@tarvesk/crypto/bytes';

export const newToken = (): string => randomHex(32);

/** A copy of the database must not let anybody log in, so it holds hashes only. */
export const tokHash = (token: string): string => `h:${hash('sha256', token)}`;
