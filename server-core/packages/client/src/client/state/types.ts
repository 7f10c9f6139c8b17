/** The members for the saved state and for envelopes that were seen. */
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { ClientState } from '../types/state.ts';

/** Members of the client object itself. Host apps see those without a leading underscore. */
export interface StateMembers {
  /** Makes the identity of a new account or device, with 20 prekeys. */
  init(): Promise<Client>;
  /** Makes the saved state, which holds every secret of the account. To be called once an identity exists. */
  serializeState(): ClientState;
  /** Takes over sessions, keys and reading positions from an older state. False when that is another account's. */
  adoptSessionsFrom(state: ClientState | null | undefined): boolean;
  /** Gives the host a line for its diagnostics. It never holds a secret, a socket's address or a state. */
  _log(line: string): void;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface SeenEnvelopes {
  seenKey(envelope: SeenFields): string | null;
  isSeen(envelope: SeenFields): boolean;
  /** Remembers the envelope in memory, and in the saved state once the host has stored its text. */
  markSeen(envelope: SeenFields): void;
}

export type SeenFields = Pick<Envelope, 'msgId' | 'from' | 'fromDevice' | 'toDevice'>;
