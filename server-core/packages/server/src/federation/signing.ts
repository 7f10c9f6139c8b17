/** Signs requests to other homeservers, and statements that are meant for one of them. */
import { type ServerRequest, signatureText, signRequest } from '@tarvesk/network';
import type { ServerIdentity } from '../identity.ts';

interface SigningNeeds {
  /** Which of this server's domains signs: that of `as`, or else of the user or room in the body. */
  actingDomain: (body: Readonly<Record<string, unknown>>, as?: string) => string;
  identity: Pick<ServerIdentity, 'edPriv'>;
  now: () => number;
}

export function createSigning({ actingDomain, identity, now }: SigningNeeds) {
  const sign = (target: string, request: ServerRequest, as?: string, at = now()) =>
    signRequest(request, {
      origin: actingDomain(request.body ?? {}, as),
      // Users write domains in capitals too, but the other homeserver compares its domain in lower case.
      audience: target.toLowerCase(),
      privateKey: identity.edPriv,
      now: at,
    });

  return {
    /** Signs a JSON body as the domain of the user who acts: `as`, or else the user whom the body names. */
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
