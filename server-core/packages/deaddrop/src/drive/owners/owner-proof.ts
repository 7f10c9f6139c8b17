/** Whether a request may speak for an owner: a homeserver that we know signs what it says about its chunks. */

import { BoundedMap } from '@tarvesk/basics';
import { DRIVE_TARGET, fedHash, fedMsg, fedSigOk } from '@tarvesk/network';

const VALID_MS = 5 * 60 * 1000;
const MAX_NONCES = 100_000;

type Fields = Readonly<Record<string, unknown>>;

/** "srv:example.org" and "alice:example.org" belong to example.org. */
const domainOf = (owner: string): string => owner.slice(owner.lastIndexOf(':') + 1).toLowerCase();

export interface OwnerProof {
  isProven(owner: string, path: string, body: Fields): boolean;
}

/** `serverKey` gives the Ed25519 key of a homeserver in the directory. Owners of other domains are believed as they are. */
export function createOwnerProof(serverKey: (domain: string) => string | undefined): OwnerProof {
  const used = new BoundedMap<string, true>({ max: MAX_NONCES, ttlMs: 2 * VALID_MS });
  return {
    isProven(owner, path, { _fsig: claim, ...unsigned }) {
      const domain = domainOf(owner);
      const key = serverKey(domain);
      if (key === undefined) return true;
      const { o, ts, n, s } = Object(claim) as Fields;
      if (o !== domain || typeof n !== 'string' || typeof ts !== 'number') return false;
      if (!(Math.abs(Date.now() - ts) < VALID_MS) || used.has(`${domain}|${n}`)) return false;
      if (!fedSigOk(s, fedMsg(domain, DRIVE_TARGET, path, ts, n, fedHash(unsigned)), key)) return false;
      used.set(`${domain}|${n}`, true);
      return true;
    },
  };
}
