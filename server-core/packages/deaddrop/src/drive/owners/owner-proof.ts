/**
 * Decides which chunks a signed request may give back: those that were uploaded under the key that signs it. For chunks
 * uploaded without a key, the homeserver at the owner's domain must show this key.
 */
import type { Fields } from '@tarvesk/basics';
import { DRIVE_TARGET, openRequest } from '@tarvesk/network';

const VALID_MS = 5 * 60 * 1000;

/** "srv:example.org" and "alice:example.org" belong to example.org. */
const domainOf = (owner: string): string => owner.slice(owner.lastIndexOf(':') + 1).toLowerCase();

/**
 * The owner's name in the records, joined with his homeserver's key by a line break. No header can hold one, so nobody
 * can send such a name.
 */
export const underKey = (owner: string, key: string | undefined): string =>
  key === undefined ? owner : `${owner}\n${key}`;

export interface OwnerProofNeeds {
  /** The Ed25519 key of a homeserver, as its domain confirms it. */
  serverKey: (domain: string) => string | undefined | Promise<string | undefined>;
  /** Whether the owner with this name has any chunk here. */
  isOwner: (name: string) => boolean;
  now?: (() => number) | undefined;
}

/**
 * Finds the names in the records whose chunks a request may give back. The request must be signed with the key `named`
 * or, without one, with the key of the owner's domain.
 */
export const createOwnerProof =
  ({ serverKey, isOwner, now = Date.now }: OwnerProofNeeds) =>
  async (
    owner: string,
    path: string,
    { _fsig: claim, ...body }: Fields,
    named: string | undefined,
  ): Promise<string[]> => {
    // Older homeservers don't put the owner into the signed body.
    if (body.owner !== undefined && body.owner !== owner) return [];
    const domain = domainOf(owner);
    const receiver = { audiences: [DRIVE_TARGET], windowMs: VALID_MS, now: now() };
    const opened = openRequest(claim, { path, body }, receiver);
    if (typeof opened === 'string' || opened.origin !== domain) return [];
    const key = named ?? (await serverKey(domain));
    if (key === undefined || !opened.isBy(key)) return [];
    const isDomains = named === undefined || (isOwner(owner) && (await serverKey(domain)) === key);
    return isDomains ? [underKey(owner, key), owner] : [underKey(owner, key)];
  };
