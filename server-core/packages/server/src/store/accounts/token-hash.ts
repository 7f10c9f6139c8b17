/** The hash of a login token, as the database has it. */
import { hash } from 'node:crypto';

/** The last token with its hash, since each request needs the same hash several times. */
let last = { token: '', hash: '' };

/** Only hashes are stored, so that nobody can sign in with a copy of the database. */
export function tokHash(token: string): string {
  if (token !== last.token) last = { token, hash: `h:${hash('sha256', token)}` };
  return last.hash;
}
