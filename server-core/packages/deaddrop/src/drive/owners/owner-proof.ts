/**
 * Decides which chunks a signed request may give back: those that were uploaded under the key that signs it. For chunks
 * uploaded without a key, the homeserver at the owner's domain must itself show the key.
 */

import { join } from 'node:path';
import { DAY_MS, errorMessage, type Fields } from '@tarvesk/basics';
import { DRIVE_TARGET, type OpenedRequest, openRequest } from '@tarvesk/network';
import { RecordTable } from '@tarvesk/platform';
import type { Log } from '../types.ts';

const VALID_MS = 5 * 60 * 1000;

/** "srv:example.org" and "alice:example.org" belong to example.org. */
const domainOf = (owner: string): string => owner.slice(owner.lastIndexOf(':') + 1).toLowerCase();

/** The owner's name in the records, with the homeserver's key. Nobody can send it: no header holds a line break. */
export const underKey = (owner: string, key: string | undefined): string =>
  key === undefined ? owner : `${owner}\n${key}`;

export interface OwnerProofNeeds {
  /** The Ed25519 key of a homeserver, as its domain confirms it. */
  serverKey: (domain: string) => string | undefined | Promise<string | undefined>;
  /** Whether the owner with this name has any chunk here. */
  isOwner: (name: string) => boolean;
  /** Folder of the records. */
  stateDir: string;
  log: Log;
  now?: (() => number) | undefined;
}

export function createOwnerProof(needs: OwnerProofNeeds) {
  const { serverKey, isOwner, stateDir, log, now = Date.now } = needs;
  /**
   * Each owner's last request, the oldest first. A request that was signed earlier may be an eavesdropper's repeat, and
   * is refused. After a day the note can go: by then a repeat is too old anyway.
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
    // An owner without chunks here has nothing to lose, so his request is not noted.
    if (!names.some(isOwner)) return false;
    lastOf.delete(name);
    lastOf.set(name, { signedAt, signature });
    table.changed(name);
    for (const [old, request] of lastOf) {
      if (!isOver(request)) break;
      lastOf.delete(old);
      table.changed(old);
    }
    // On a full disk the request is still carried out, since it may make room. It stays noted in memory.
    await table.commit().catch((error) => log(`[drive] запрос владельца не записан: ${errorMessage(error)}`));
    return false;
  }

  return {
    close: () => table.close(),
    /**
     * The names whose chunks the request may give back. None unless it is signed with the key `named` or the domain's.
     */
    async provenNames(
      owner: string,
      path: string,
      { _fsig: claim, ...body }: Fields,
      named: string | undefined,
    ): Promise<string[]> {
      // Older homeservers don't put the owner into the signed body.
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
