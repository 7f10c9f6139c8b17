/** The one decoder of everything that arrives. */
import type { Fields } from '@tarvesk/wire';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';

export interface DecodeOptions {
  /** Stored history, not the live stream: own sent copies are kept. */
  history?: boolean;
  /** When the homeserver stored it; absent: now. */
  at?: number | null;
  /** The device has lost whatever it sent itself at that time. */
  restored?: boolean;
  /** No side effects: no key requests, no session changes. */
  quiet?: boolean;
}

/** What only areas use: hosts don't see it. */
export interface Inbound {
  /** Synchronous; never raises. Network work starts in the background and never changes the result. */
  decode(env: ReceivedEnvelope, noReestablish?: boolean, options?: DecodeOptions | null): ClientEvent;
  toEvent(
    obj: Fields,
    env: {
      from: string;
      fromDevice?: string;
      roomId?: string | null;
      msgId?: string | null;
    },
    /** From stored history: what it asked for was done long ago. */
    isStored?: boolean,
  ): ClientEvent;
}
