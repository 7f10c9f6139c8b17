/** The members that send requests to the own homeserver. */

import type { Fields } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import type { Pulse } from './body.ts';
import type { Outbox } from './outbox.ts';

/** Members of the client object itself. Host apps see those without a leading underscore. */
export interface NetMembers {
  /**
   * Posts a request and returns the answer; throws a `RequestError`. With `auth` false no token is sent, and a 401 does not
   * mean that the login has ended. `moved`: how many bytes the homeserver has to fetch or copy before it answers.
   */
  _post(path: string, payload: object, auth?: boolean, cat?: TrafficCat, moved?: number): Promise<Fields>;
  _get(path: string, cat?: TrafficCat): Promise<Fields>;
  /** The present time by the homeserver's clock, in ms. */
  nowMs(): number;
  clockSkewMs(): number;
}

export interface Question<Answer> {
  /**
   * Asks once. May be called again while the first call still waits. `pulse` notes when bytes of the answer come. `hasSlept`
   * tells whether the device slept meanwhile: then the answer says nothing about line or clock.
   */
  ask(signal: AbortSignal, pulse: Pulse, hasSlept: () => boolean): Promise<Answer>;
  /** How many bytes have to be moved before an answer can come. */
  readonly bytes?: number;
  /** Whether asking twice has the same effect as asking once. */
  readonly isRepeatable?: boolean;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface Net {
  readonly outbox: Outbox;
  /** The usual time from a question to its answer, in ms. */
  rttMs?: number;
  /** How long a short question waits for its answer, in ms. Unset: ten seconds. */
  timeoutBaseMs?: number;
  isAuthLost?: boolean;
  /** Whether the same request may succeed later: after a silence, or after the next login. */
  mayPassLater(error: unknown): boolean;

  headers(): Record<string, string>;
  countedFetch(cat?: TrafficCat): CountingFetch;
  answerTo<Answer>(question: Question<Answer>): Promise<Answer>;
  /**
   * Runs the job when it is the turn of this user's or room's homeserver. The job must not ask for another turn, or both would
   * wait for ever.
   */
  askHomeOf<Answer>(name: string, job: () => Promise<Answer>): Promise<Answer>;
  timeoutMs(bytes?: number): number;
  /** To be called after a silence: requests then wait longer for their answers. */
  widenTimeout(): void;
  /** To be called after an answer: requests then wait as usual. */
  settleTimeout(): void;
  noteDate(response: Response): void;
  /** The time that the homeserver's clock shows, however wrong it is. Stored messages bear times of that clock. */
  serverNow(): number;
  /** To be called for each message that was read or written. What the user writes from then on gets a later time. */
  follow(writtenAt: number): void;
  noteRtt(ms: number): void;
}
