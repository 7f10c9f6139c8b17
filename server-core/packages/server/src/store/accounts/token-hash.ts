/** The form in which the database keeps login tokens. */
import { hash } from 'node:crypto';

/** A copy of the database must not let anybody log in, so it holds hashes only. */
export const tokHash = (token: string): string => `h:${hash('sha256', token)}`;
