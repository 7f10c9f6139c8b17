/**
 * Keeps requests that have failed and must still reach the homeserver. They are saved with the state, and repeated until they
 * are answered.
 */
import { type Fields, fieldsOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { SEND_PATH } from './paths.ts';
import { postEnvelope } from './post-envelope.ts';
import { statusOf } from './request-error.ts';
import type { Net } from './types.ts';

const REST_MS = 5000;
const TOO_MANY = 429;
/** The most requests that wait. Few ever do: each is the rest of an operation whose other requests went through. */
const MAX = 1000;
const MOMENT_MS = 30_000;

export interface UnsentRequest {
  path: string;
  body: object;
  /** The request holds a password, and is not saved with the state. */
  secret?: true;
  /** The message or setting that the request changes, where its body does not name it. */
  about?: string;
  /** The request changes a setting. "now": after half a minute it is of no use any more. */
  setting?: 'now' | 'lasting';
  /** Since when the request waits, by the homeserver's clock. */
  at?: number;
}

export interface Outbox {
  /**
   * Adds requests. Resolves once the host has stored them, or has not for a while. Until they are stored, they would be lost
   * with the app's end.
   */
  add(...requests: UnsentRequest[]): Promise<void>;
  /** Sends the waiting requests. Resolves with how many are left. */
  send(): Promise<number>;
  /** To be called after an answered request: those that wait may go through as well. */
  noteAnswer(): void;
  /** Whether a request about this message still waits. */
  holds(msgId: string): boolean;
  /** Removes the waiting requests about a message. `isMeant` chooses among them by their bodies. */
  forget(msgId: string, isMeant?: (body: Fields) => boolean): void;
  /** Removes the waiting requests to a path. */
  forgetPath(path: string): void;
}

/** The message or setting that the request changes; undefined when there is none. */
export const subjectOf = ({ path, body, about }: UnsentRequest): unknown =>
  path === SEND_PATH ? (about ?? fieldsOf(body).msgId) : undefined;

/**
 * Whether the request only tells the user's own devices what others did. Others can cause thousands of those, so they are
 * dropped first when too many wait.
 */
const isNote = ({ body, about, setting }: UnsentRequest): boolean =>
  fieldsOf(body).kind === 'selfsync' && !about && !setting;

/** Names the line in which a request waits. The requests of one line are sent in their order. */
function lineOf(request: UnsentRequest): string {
  const { to, toDevice } = fieldsOf(request.body);
  return JSON.stringify([request.path, subjectOf(request), to, toDevice]);
}

export function outbox(c: Client): Pick<Net, 'outbox'> {
  let triedAt = Number.NEGATIVE_INFINITY;
  /** The homeserver has asked for a pause. */
  let isSlowedDown = false;

  /** Sends one request. False when it has to be sent again later. */
  async function post(request: UnsentRequest): Promise<boolean> {
    try {
      const { path, body } = request;
      await (path === SEND_PATH ? postEnvelope(c, body) : c._post(path, body));
    } catch (error) {
      isSlowedDown ||= statusOf(error) === TOO_MANY;
      if (c.net.mayPassLater(error)) return false;
    }
    keep((waiting) => waiting !== request);
    return true;
  }

  function keep(isKept: (request: UnsentRequest) => boolean): void {
    const left = c.unsent.filter(isKept);
    if (left.length === c.unsent.length) return;
    c.unsent = left;
    c.delivery.track({});
  }

  const isIdle = (): boolean =>
    c.unsent.length === 0 || Boolean(c.link.connection.isOver || c.net.isAuthLost);

  const outbox: Outbox = {
    async add(...requests) {
      if (requests.length === 0) return;
      if (c.unsent.length === 0) {
        triedAt = Number.NEGATIVE_INFINITY;
        isSlowedDown = false;
      }
      const at = c.nowMs();
      const all = [...c.unsent, ...requests.map((request) => ({ ...request, at }))];
      let excess = all.length - MAX;
      if (excess > 0) c._log(`[sync] неотправленных запросов больше ${MAX}, старейшие отброшены`);
      c.unsent = all.filter((request) => !isNote(request) || excess-- <= 0).slice(-MAX);
      c.duties.doSoon('requests');
      await c.delivery.commits.saved();
    },

    noteAnswer() {
      if (isIdle() || isSlowedDown || performance.now() - triedAt < REST_MS) return;
      void c.duties.do('requests');
    },

    holds: (msgId) => c.unsent.some((request) => subjectOf(request) === msgId),

    forget: (msgId, isMeant = () => true) =>
      keep((request) => subjectOf(request) !== msgId || !isMeant(fieldsOf(request.body))),

    forgetPath: (path) => keep((request) => request.path !== path),

    async send() {
      triedAt = performance.now();
      isSlowedDown = false;
      // While this device was away, another device or the peer may have erased a chat. Requests about its messages must not
      // bring them back.
      if (c.unsent.some(subjectOf)) await c.loadPurges();
      keep(({ setting, at = 0 }) => setting !== 'now' || c.nowMs() - at < MOMENT_MS);
      const failed = new Set<string>();
      for (const request of c.unsent) {
        // Changes of settings wait until the inbox has been read: it may hold a newer change of the same setting.
        if (request.setting && c.delivery.isCaughtUp === false) continue;
        const line = lineOf(request);
        // This request may have been dropped while those before it were sent.
        if (failed.has(line) || !c.unsent.includes(request)) continue;
        if (!(await post(request))) failed.add(line);
      }
      return c.unsent.length;
    },
  };
  return { outbox };
}
