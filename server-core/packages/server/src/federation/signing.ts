/** The signature under every request between homeservers, and under statements meant for one of them. */
import { randomUUID } from 'node:crypto';
import { type FedSignature, fedHash, fedMsg, fedSign } from '@tarvesk/network';
import type { ServerIdentity } from '../identity.ts';

/** Stands in place of the body's hash when the body is bytes. */
export const NO_BODY_HASH = '-';

interface SigningNeeds {
  /** The served domain that signs for the user or room named by `as` or the body. */
  actingDomain: (body: Readonly<Record<string, unknown>>, as?: string) => string;
  identity: Pick<ServerIdentity, 'edPriv'>;
  now: () => number;
}

export function createSigning({ actingDomain, identity, now }: SigningNeeds) {
  function sign(origin: string, target: string, path: string, hash: string): FedSignature {
    // The runtime makes these ids many at a time; all but their middle is random.
    const [ts, id] = [now(), randomUUID()];
    const nonce = id.slice(0, 8) + id.slice(-8);
    // People write domains in capitals too; the receiver knows its own in lower case.
    const message = fedMsg(origin, target.toLowerCase(), path, ts, nonce, hash);
    return { o: origin, ts, n: nonce, s: fedSign(identity.edPriv, message) };
  }

  return {
    /** The served domain of the acting user (`as`, else the one that the body names) stands as the signer. */
    signFed(target: string, path: string, body: object = {}, as?: string): Record<string, unknown> {
      const { _fsig, ...unsigned } = body as Record<string, unknown>;
      const origin = actingDomain(unsigned, as);
      return { ...unsigned, _fsig: sign(origin, target, path, fedHash(unsigned)) };
    },
    /** The value of the header `x-tarvesk-fed`, for requests whose body is bytes. */
    signFedHeader(target: string, pathWithQuery: string, as?: string): string {
      const { o, ts, n, s } = sign(actingDomain({}, as), target, pathWithQuery, NO_BODY_HASH);
      return [o, ts, n, s].join(';');
    },
  };
}

export type Signing = ReturnType<typeof createSigning>;
