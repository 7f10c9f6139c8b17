/** Requests to the own homeserver. */

import type { Fields } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import type { Pulse } from './body.ts';
import type { Outbox } from './outbox.ts';

/** Members of the client object itself. Host apps see those without a leading underscore. */
export interface NetMembers {
  /**
   * `auth` false sends no token, and a 401 is then no lost session. `moved`: bytes that the homeserver has to bring or to
   * copy before it answers. Raises `RequestError`.
   */
  _post(path: string, payload: object, auth?: boolean, cat?: TrafficCat, moved?: number): Promise<Fields>;
  _get(path: string, cat?: TrafficCat): Promise<Fields>;
  /** Now by the homeserver's clock. */
  nowMs(): number;
  clockSkewMs(): number;
}

export interface Question<Answer> {
  /**
   * Asks the question once. It may be called again while the first call still waits. `pulse` tells when bytes of the answer come,
   * and `hasSlept` whether the device slept meanwhile: such an answer says nothing about the line or the time.
   */
  ask(signal: AbortSignal, pulse: Pulse, hasSlept: () => boolean): Promise<Answer>;
  /** How many bytes have to move before there can be an answer. */
  readonly bytes?: number;
  /** Asking twice has the same effect as asking once. */
  readonly isRepeatable?: boolean;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface Net {
  readonly outbox: Outbox;
  /** Smoothed round-trip time, ms. */
  rttMs?: number;
  /** Time-out base, ms; unset counts as 10 s. */
  timeoutBaseMs?: number;
  isAuthLost?: boolean;
  /** Whether the same request may be answered otherwise later: after a silence, or after the next login. */
  mayPassLater(error: unknown): boolean;

  headers(): Record<string, string>;
  countedFetch(cat?: TrafficCat): CountingFetch;
  answerTo<Answer>(question: Question<Answer>): Promise<Answer>;
  /** Runs the job when the homeserver of this user or room has its turn. The job itself asks for no other turn. */
  askHomeOf<Answer>(name: string, job: () => Promise<Answer>): Promise<Answer>;
  timeoutMs(bytes?: number): number;
  /** Waits longer for answers from now on: one did not come. */
  widenTimeout(): void;
  /** Waits as usual again: the line answers. */
  settleTimeout(): void;
  noteDate(response: Response): void;
  /** The clock by which the homeserver stamps what it stores, however wrong it is. */
  serverNow(): number;
  /** To be told of each message that was read: what the user writes from now on is dated later. */
  follow(writtenAt: number): void;
  noteRtt(ms: number): void;
}
