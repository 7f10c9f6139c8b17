/** The one decoder of everything that arrives. */
import type { Fields } from '@tarvesk/wire';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';

export interface DecodeOptions {
  /** The envelope comes from the stored history, where copies of the user's own messages are shown as well. */
  history?: boolean;
  /** When the homeserver stored the envelope; absent: now. */
  at?: number | null;
  /** The device was set back to an older state, and has lost what it sent at that time. */
  restored?: boolean;
  /** Decodes without side effects: no key requests, no changes of sessions. */
  quiet?: boolean;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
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
    /** The envelope comes from the stored history: what it asked for was done long ago. */
    isStored?: boolean,
  ): ClientEvent;
}
