/**
 * For which chunks a request may speak: those that came under the key which signs it. What came without a key belongs to
 * the owner's domain, which has to show the key itself. Whom anybody else names counts for nothing here.
 */

import { BoundedMap } from '@tarvesk/basics';
import { DRIVE_TARGET, openRequest } from '@tarvesk/network';

const VALID_MS = 5 * 60 * 1000;
const MAX_NONCES = 100_000;

type Fields = Readonly<Record<string, unknown>>;

/** "srv:example.org" and "alice:example.org" belong to example.org. */
const domainOf = (owner: string): string => owner.slice(owner.lastIndexOf(':') + 1).toLowerCase();

/** How the records name the owner of what is put under a homeserver's key. No header can hold such a name. */
export const underKey = (owner: string, key: string | undefined): string =>
  key === undefined ? owner : `${owner}\n${key}`;

export interface OwnerProofNeeds {
  /** The Ed25519 key of a homeserver, as its domain confirms it. */
  serverKey: (domain: string) => string | undefined | Promise<string | undefined>;
  /** Whether the owner has chunks here that came without a key. */
  hasKeyless: (owner: string) => boolean;
  now?: (() => number) | undefined;
}

export function createOwnerProof({ serverKey, hasKeyless, now = Date.now }: OwnerProofNeeds) {
  const used = new BoundedMap<string, true>({ max: MAX_NONCES, ttlMs: 2 * VALID_MS });
  return {
    /** The names whose chunks the request may give back; none without a valid signature. `named` is the key that it claims to be signed with. */
    async provenNames(
      owner: string,
      path: string,
      { _fsig: claim, ...body }: Fields,
      named: string | undefined,
    ): Promise<string[]> {
      const domain = domainOf(owner);
      const receiver = { audiences: [DRIVE_TARGET], windowMs: VALID_MS, now: now() };
      const opened = openRequest(claim, { path, body }, receiver);
      if (typeof opened === 'string' || opened.origin !== domain) return [];
      const key = named ?? (await serverKey(domain));
      if (key === undefined || used.has(opened.signature) || !opened.isBy(key)) return [];
      used.set(opened.signature, true);
      const isDomains = named === undefined || (hasKeyless(owner) && (await serverKey(domain)) === key);
      return isDomains ? [underKey(owner, key), owner] : [underKey(owner, key)];
    },
  };
}
