/** A call that this device sets up or takes part in. When the call ends, its leg is closed. */
import { AppError } from '@tarvesk/basics';
import { unlessAborted } from '../../util/unless-aborted.ts';
import type { EventOf } from '../types/events.ts';
import type { Call } from './leg/call.ts';

export class HeldCall {
  readonly peer: string;
  readonly callId: string;
  readonly isOwn: boolean;
  readonly since = performance.now();
  /** Whether the offer of this device's own call may have reached the peer. */
  wasOffered = false;
  /** Whether the host app has got the leg. */
  isUp = false;
  /** The peer's device that took this device's call. Null for a device that gave no id. */
  answeredBy: string | null | undefined;
  /** Answers that came before the host app knew its own call. */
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

  /** Whether the host app has ended the leg. The peer may not know it yet. */
  get isGivenUp(): boolean {
    return this.#leg?.hasEnded ?? false;
  }

  end(reason: Error): void {
    this.#stop.abort(reason);
    this.#leg?.hangup();
  }

  /** Connects the leg to a relay. From now on the leg ends with the call. */
  async join(leg: Call): Promise<Call> {
    this.#stop.signal.throwIfAborted();
    this.#leg = leg;
    return this.step(leg.connect());
  }

  /** Waits for a step of the set-up. Fails at once when the call ends. */
  step<T>(work: Promise<T>): Promise<T> {
    return unlessAborted(this.#stop.signal, work);
  }

  /** Sets the call up. Until that is done, the host app can end the call by its signal. */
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
