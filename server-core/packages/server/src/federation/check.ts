/** Checking a homeserver's signature: its form, its age, that it is new, and that its key made it. */
import { MINUTE_MS } from '@tarvesk/basics';
import { openRequest, type ServerRequest } from '@tarvesk/network';
import type { Rules } from '../rules.ts';
import type { PeerKeys } from './peer-keys.ts';
import { createSeenSignatures } from './seen-signatures.ts';

const WINDOW_MS = 10 * 60_000;
/** Packets may wait in dead drops for weeks. */
const DEADDROP_WINDOW_MS = 30 * 24 * 3_600_000;

/** These refusals pass: clocks get set, keys get found, servers get updated. Anything else said with 403 stays. */
export const SIGNATURE_REFUSALS = {
  missing: 'Нужна подпись сервера: обновите Tarvesk-сервер',
  malformed: 'неверная подпись сервера',
  expired: 'подпись сервера просрочена (проверьте часы)',
  mismatch: 'подпись сервера не сходится',
} as const;
export const REPEATED_REQUEST = 'повтор запроса';
const STILL_RUNNING = 'этот же запрос ещё выполняется';

export interface ClaimedRequest extends ServerRequest {
  /** The signature as it came. */
  claim: unknown;
  /** The address from which the request came. */
  caller: string;
  /** The request is a packet from the dead drops that this process posts to itself. */
  viaDeaddrop?: boolean;
}

export type CheckResult =
  | {
      ok: true;
      origin: string;
      signedAt: number;
      /** To be called once it is answered. After a failure of ours the very same request may come again. */
      ended: (isFailure: boolean) => void;
    }
  | { ok: false; code: 403 | 409 | 503; error: string };

interface CheckNeeds {
  rules: Pick<Rules, 'domains' | 'isOurDomain'>;
  fedKeyOf: PeerKeys['fedKeyOf'];
  now: () => number;
}

const refused = (reason: keyof typeof SIGNATURE_REFUSALS): CheckResult => ({
  ok: false,
  code: 403,
  error: SIGNATURE_REFUSALS[reason],
});
const REPEATED: CheckResult = { ok: false, code: 409, error: REPEATED_REQUEST };
/** A packet that is called a repeat is deleted everywhere, and the request that it repeats may still fail. */
const RUNNING: CheckResult = { ok: false, code: 503, error: STILL_RUNNING };

export function createCheck({ rules, fedKeyOf, now }: CheckNeeds) {
  const seen = createSeenSignatures(now);
  const running = new Set<string>();

  function repeated(signature: string, { viaDeaddrop }: ClaimedRequest): CheckResult | null {
    if (running.has(signature)) return viaDeaddrop ? RUNNING : REPEATED;
    return seen.has(signature) ? REPEATED : null;
  }

  return async function fedCheck(request: ClaimedRequest): Promise<CheckResult> {
    const { claim, caller, viaDeaddrop } = request;
    const windowMs = viaDeaddrop ? DEADDROP_WINDOW_MS : WINDOW_MS;
    // The sender addressed one of our domains, and nothing but the signature says which.
    const opened = openRequest(claim, request, { audiences: rules.domains, windowMs, now: now() });
    if (typeof opened === 'string') return refused(opened);
    const { origin, signedAt, signature } = opened;
    if (rules.isOurDomain(origin)) return refused('malformed');
    // Before anybody is asked for a key, and the body is hashed.
    const before = repeated(signature, request);
    if (before) return before;

    const verifies = (key: string | null): boolean => key !== null && opened.isBy(key);
    const key = await fedKeyOf(origin, false, caller);
    if (!verifies(key)) {
      const renewed = await fedKeyOf(origin, true, caller);
      if (renewed === key || !verifies(renewed)) return refused('mismatch');
    }
    // A copy of this request may have been accepted while the key was looked up.
    const meanwhile = repeated(signature, request);
    if (meanwhile) return meanwhile;
    running.add(signature);
    return {
      ok: true,
      origin,
      signedAt,
      ended(isFailure) {
        running.delete(signature);
        if (!isFailure) seen.add(signature, Math.max(now(), signedAt) + windowMs + MINUTE_MS);
      },
    };
  };
}
