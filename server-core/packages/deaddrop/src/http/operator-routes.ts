/** The status page and the claim code for the node's operator, and the health document that everybody may read. */
import { readFileSync } from 'node:fs';
import { makeNodeClaimCode } from '@tarvesk/network';
import { Reply } from '@tarvesk/service';
import type { NodeIdentity } from '../identity.ts';
import type { Directory } from '../records/directory.ts';
import type { Registry } from '../records/registry.ts';
import type { Store } from '../store/store.ts';
import { refused } from '../store/types.ts';
import { PAGE_SCRIPT } from './page-script.ts';
import { type NodeRoute, open, resultReply } from './request.ts';

export interface OperatorRouteNeeds {
  identity: NodeIdentity;
  store: Store;
  registry: Registry;
  directory: Directory;
  version: string;
  /**
   * In milliseconds since the epoch, as `Date.now()` gives it: the health document subtracts it
   * from the current time.
   */
  startedAt: number;
  powBits: number;
  getUpdate: () => unknown;
  /**
   * Null means no fault. The call isn't guarded as `getUpdate` is, so an error thrown here would
   * fail the whole health answer.
   */
  getFault: () => string | null;
}

/** The status page with its script in one file: it loads nothing from other sites. */
const STATUS_HTML = readFileSync(new URL('./status.html', import.meta.url), 'utf8').replace(
  '/* shared */',
  () => PAGE_SCRIPT,
);
/**
 * The part before the colon has 1 to 64 characters, the part after it at least three, in either
 * case. `anna:a.b` passes; `anna:ab` is too short, and `anna:a.b:80` fails because a second colon
 * is not allowed.
 */
const USER_ID = /^[a-z0-9_.-]{1,64}:[a-z0-9.-]{3,}$/i;

export function operatorRoutes(needs: OperatorRouteNeeds): NodeRoute[] {
  const { identity, store, registry, directory, version, startedAt, powBits, getUpdate, getFault } = needs;

  // A failed or empty update check shows as null, so that the rest of the health document is still
  // served.
  function update(): unknown {
    try {
      return getUpdate() ?? null;
    } catch {
      return null;
    }
  }

  return [
    {
      method: 'GET',
      path: '/status',
      access: 'operator',
      handle: () => new Reply(200, STATUS_HTML, { 'content-type': 'text/html; charset=utf-8' }),
    },
    {
      method: 'GET',
      path: '/dd/claim',
      access: 'operator',
      handle({ query }) {
        // A missing name becomes an empty text, which fails the pattern below and gets the same
        // refusal as a malformed one.
        const userId = (query.get('user') ?? '').trim();
        // `inEnglish` in the page script recognizes this text by its first three words. If they
        // change, its pattern must change too.
        if (!USER_ID.test(userId)) return resultReply(refused('нужен ник вида user:domain'));
        return { ok: true, relayId: identity.nodeId, userId, code: makeNodeClaimCode(identity, userId) };
      },
    },
    open('GET', '/dd/health', () => ({
      nodeId: identity.nodeId,
      version,
      uptimeMs: Date.now() - startedAt,
      ...store.stats(),
      peers: registry.size,
      servers: directory.size,
      powBits,
      update: update(),
      fault: getFault(),
    })),
  ];
}
