/** Signs requests to other homeservers, and statements that are meant for one of them. */
import { type ServerRequest, signatureText, signRequest } from '@tarvesk/network';
import type { ServerIdentity } from '../identity.ts';

interface SigningNeeds {
  /** The served domain that signs for the user or room that `as` or the body names. */
  actingDomain: (body: Readonly<Record<string, unknown>>, as?: string) => string;
  identity: Pick<ServerIdentity, 'edPriv'>;
  now: () => number;
}

export function createSigning({ actingDomain, identity, now }: SigningNeeds) {
  const sign = (target: string, request: ServerRequest, as?: string, at = now()) =>
    signRequest(request, {
      origin: actingDomain(request.body ?? {}, as),
      // People write domains in capitals too. The receiver knows its own in lower case.
      audience: target.toLowerCase(),
      privateKey: identity.edPriv,
      now: at,
    });

  return {
    /**
     * Signs a JSON body in the name of the acting user's domain. The user is `as`, or else the one that the body
     * names.
     */
    signFed(
      target: string,
      path: string,
      fields: object = {},
      as?: string,
      at?: number,
    ): Record<string, unknown> {
      const { _fsig, ...body } = fields as Record<string, unknown>;
      return { ...body, _fsig: sign(target, { path, body }, as, at) };
    },
    /** The value of the header `x-tarvesk-fed`, for requests whose body is bytes. */
    signFedHeader: (target: string, path: string, as?: string): string =>
      signatureText(sign(target, { path }, as)),
  };
}

export type Signing = ReturnType<typeof createSigning>;
