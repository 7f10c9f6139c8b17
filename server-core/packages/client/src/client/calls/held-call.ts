/** A call that this device sets up or is in. Whoever ends it, its leg does not stay open. */
import { AppError } from '@tarvesk/basics';
import { unlessAborted } from '../../util/unless-aborted.ts';
import type { EventOf } from '../types/events.ts';
import type { Call } from './leg/call.ts';

export class HeldCall {
  readonly peer: string;
  readonly callId: string;
  readonly isOwn: boolean;
  readonly since = performance.now();
  /** For a call that this device has begun: the offer may have reached the peer. */
  wasOffered = false;
  /** The host has the leg. */
  isUp = false;
  /** The peer's device that took an own call; null: it named none. */
  answeredBy: string | null | undefined;
  /** Answers to an own call that the host doesn't know yet. */
  readonly early: EventOf<'call'>[] = [];
  readonly answered = Promise.withResolvers<{ delivered: true; queued: false }>();
  readonly #stop = new AbortController();
  #leg: Call | null = null;

  constructor(call: { peer: string; callId: string; isOwn: boolean }) {
    this.peer = call.peer;
    this.callId = call.callId;
    this.isOwn = call.isOwn;
  }

  get hasEnded(): boolean {
    return this.#stop.signal.aborted;
  }

  /** The host has ended the leg, without telling the peer yet. */
  get isGivenUp(): boolean {
    return this.#leg?.hasEnded ?? false;
  }

  /** An own call, by a device of the peer. */
  takenBy(device: string | null, salt: string | null): void {
    this.answeredBy = device;
    this.#leg?.useSalt(salt);
  }

  end(reason: Error): void {
    this.#stop.abort(reason);
    this.#leg?.hangup();
  }

  /** Joins a relay; from now on the leg ends with the call. */
  async join(leg: Call): Promise<Call> {
    this.#stop.signal.throwIfAborted();
    this.#leg = leg;
    return this.step(leg.connect());
  }

  /** Waits for a step of the set-up, no longer than the call lives. */
  step<T>(work: Promise<T>): Promise<T> {
    return unlessAborted(this.#stop.signal, work);
  }

  /** The host's signal ends the call as long as it is being set up. */
  async setUp<T>(signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
    const stop = () => this.end(signal?.reason);
    if (signal?.aborted) stop();
    signal?.addEventListener('abort', stop);
    try {
      const result = await work();
      this.#stop.signal.throwIfAborted();
      this.isUp = true;
      return result;
    } catch (error) {
      this.end(error instanceof Error ? error : new AppError(String(error), { code: 'failed' }));
      throw error;
    } finally {
      signal?.removeEventListener('abort', stop);
    }
  }
}
