/** The form in which the database keeps login tokens. */
import { hash } from 'node:crypto';

/** Each request asks several times. */
let last = { token: '', hash: '' };

/** A copy of the database must not let anybody log in, so it holds hashes only. */
export function tokHash(token: string): string {
  if (token !== last.token) last = { token, hash: `h:${hash('sha256', token)}` };
  return last.hash;
}
