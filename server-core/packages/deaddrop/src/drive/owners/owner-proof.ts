/**
 * For which chunks a request may speak: those that came under the key which signs it. What came without a key belongs to
 * the owner's domain, which has to show the key itself. Whom anybody else names counts for nothing here.
 */

import { join } from 'node:path';
import { DAY_MS, errorMessage, type Fields } from '@tarvesk/basics';
import { DRIVE_TARGET, type OpenedRequest, openRequest } from '@tarvesk/network';
import { RecordTable } from '@tarvesk/platform';
import type { Log } from '../types.ts';

const VALID_MS = 5 * 60 * 1000;

/** "srv:example.org" and "alice:example.org" belong to example.org. */
const domainOf = (owner: string): string => owner.slice(owner.lastIndexOf(':') + 1).toLowerCase();

/** How the records name the owner of what is put under a homeserver's key. No header can hold such a name. */
export const underKey = (owner: string, key: string | undefined): string =>
  key === undefined ? owner : `${owner}\n${key}`;

export interface OwnerProofNeeds {
  /** The Ed25519 key of a homeserver, as its domain confirms it. */
  serverKey: (domain: string) => string | undefined | Promise<string | undefined>;
  /** Whether it holds any chunk here. */
  isOwner: (name: string) => boolean;
  /** Folder of the records. */
  stateDir: string;
  log: Log;
  now?: (() => number) | undefined;
}

export function createOwnerProof(needs: OwnerProofNeeds) {
  const { serverKey, isOwner, stateDir, log, now = Date.now } = needs;
  /**
   * Each owner's last request, the oldest first. One that was signed earlier may be a repeat, and its sender makes it anew.
   * After a day no repeat is valid, even if the clock was wrong: anybody can make up owners, and they would fill the disk.
   */
  const lastOf = new Map<string, Pick<OpenedRequest, 'signedAt' | 'signature'>>();
  const isOver = ({ signedAt }: Pick<OpenedRequest, 'signedAt'>) => signedAt < now() - DAY_MS;
  const table = new RecordTable({
    path: join(stateDir, 'drive-requests.db'),
    load(name, last) {
      if (!isOver(last as OpenedRequest)) lastOf.set(name, last as OpenedRequest);
    },
    valueOf: (name) => lastOf.get(name),
    log,
    failure: '[drive] запросы владельцев не записаны: ',
  });

  async function isRepeat(
    names: readonly string[],
    { signedAt, signature }: OpenedRequest,
  ): Promise<boolean> {
    const [name = ''] = names;
    const last = lastOf.get(name);
    if (last && (signedAt < last.signedAt || signature === last.signature)) return true;
    // Whoever has nothing here loses nothing, and can't fill the table.
    if (!names.some(isOwner)) return false;
    lastOf.delete(name);
    lastOf.set(name, { signedAt, signature });
    table.changed(name);
    for (const [old, request] of lastOf) {
      if (!isOver(request)) break;
      lastOf.delete(old);
      table.changed(old);
    }
    // A full disk must not keep anybody from making room on it: until the next start the request is known all the same.
    await table.commit().catch((error) => log(`[drive] запрос владельца не записан: ${errorMessage(error)}`));
    return false;
  }

  return {
    close: () => table.close(),
    /** The names whose chunks the request may give back; none without a valid signature. `named` is the key that it claims to be signed with. */
    async provenNames(
      owner: string,
      path: string,
      { _fsig: claim, ...body }: Fields,
      named: string | undefined,
    ): Promise<string[]> {
      // The signatures of older homeservers don't cover the owner.
      if (body.owner !== undefined && body.owner !== owner) return [];
      const domain = domainOf(owner);
      const receiver = { audiences: [DRIVE_TARGET], windowMs: VALID_MS, now: now() };
      const opened = openRequest(claim, { path, body }, receiver);
      if (typeof opened === 'string' || opened.origin !== domain) return [];
      const key = named ?? (await serverKey(domain));
      if (key === undefined || !opened.isBy(key)) return [];
      const isDomains = named === undefined || (isOwner(owner) && (await serverKey(domain)) === key);
      const names = isDomains ? [underKey(owner, key), owner] : [underKey(owner, key)];
      return (await isRepeat(names, opened)) ? [] : names;
    },
  };
}
