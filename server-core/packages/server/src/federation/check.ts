/** Checks a homeserver's signature: its form, its age, that it is new, and that the homeserver's key made it. */
import { BoundedMap, MINUTE_MS } from '@tarvesk/basics';
import { openRequest, type ServerRequest } from '@tarvesk/network';
import { fieldsOf } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { PeerKeys } from './peer-keys.ts';

const WINDOW_MS = 10 * 60_000;
/** How old the signature on a packet from a dead-drop node may be. Its request may have waited for weeks. */
const DEADDROP_WINDOW_MS = 30 * 24 * 3_600_000;

const MAX_SEEN = 200_000;

/**
 * Refusals after which the sender tries a request again, since their cause may pass: a clock is set, a key is found, a
 * server is updated. Any other refusal with status 403 is final.
 */
export const SIGNATURE_REFUSALS = {
  missing: 'Нужна подпись сервера: обновите Tarvesk-сервер',
  malformed: 'неверная подпись сервера',
  expired: 'подпись сервера просрочена (проверьте часы)',
  mismatch: 'подпись сервера не сходится',
} as const;
const PASSING: ReadonlySet<unknown> = new Set(Object.values(SIGNATURE_REFUSALS));
export const isPassingRefusal = (data: unknown): boolean => PASSING.has(fieldsOf(data).error);
export const REPEATED_REQUEST = 'повтор запроса';
const STILL_RUNNING = 'этот же запрос ещё выполняется';

export interface ClaimedRequest extends ServerRequest {
  /** The signature as it came, not checked yet. */
  claim: unknown;
  /** The address from which the request came. */
  caller: string;
  /** True for a request that this server has found on a dead-drop node and posts to itself. */
  viaDeaddrop?: boolean;
}

export type CheckResult =
  | {
      ok: true;
      origin: string;
      signedAt: number;
      /**
       * Must be called with the status of the answer. If this server has failed, it then accepts the same request
       * again.
       */
      ended: (status: number) => void;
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
/**
 * The answer to a packet from a dead-drop node whose request is already being carried out. If it were called a repeat,
 * all nodes would delete the packet, although the request may still fail.
 */
const RUNNING: CheckResult = { ok: false, code: 503, error: STILL_RUNNING };

export function createCheck({ rules, fedKeyOf, now }: CheckNeeds) {
  /** Signatures of requests that were carried out. */
  const seen = new BoundedMap<string, true>({ max: MAX_SEEN, now });
  const running = new Set<string>();

  function repeated(signature: string, viaDeaddrop = false): CheckResult | null {
    if (running.has(signature)) return viaDeaddrop ? RUNNING : REPEATED;
    return seen.has(signature) ? REPEATED : null;
  }

  return async function fedCheck(request: ClaimedRequest): Promise<CheckResult> {
    const { claim, caller, viaDeaddrop } = request;
    const windowMs = viaDeaddrop ? DEADDROP_WINDOW_MS : WINDOW_MS;
    // This server may have several domains. Only the signature says to which of them the request was sent.
    const opened = openRequest(claim, request, { audiences: rules.domains, windowMs, now: now() });
    if (typeof opened === 'string') return refused(opened);
    const { origin, signedAt, signature } = opened;
    if (rules.isOurDomain(origin)) return refused('malformed');
    // Repeats are refused before the key is looked up and the body is hashed, which takes time.
    const before = repeated(signature, viaDeaddrop);
    if (before) return before;

    const verifies = (key: string | null): boolean => key !== null && opened.isBy(key);
    const key = await fedKeyOf(origin, false, caller);
    if (!verifies(key)) {
      const renewed = await fedKeyOf(origin, true, caller);
      if (renewed === key || !verifies(renewed)) return refused('mismatch');
    }
    // Another copy of this request may have been accepted while the key was looked up.
    const meanwhile = repeated(signature, viaDeaddrop);
    if (meanwhile) return meanwhile;
    running.add(signature);
    return {
      ok: true,
      origin,
      signedAt,
      ended(status) {
        running.delete(signature);
        if (status < 500) seen.set(signature, true, windowMs + MINUTE_MS);
      },
    };
  };
}
