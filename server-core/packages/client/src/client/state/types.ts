/** The saved state and the two tiers of seen envelopes. */
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { ClientState } from '../types/state.ts';

/** Flat on the client; hosts see those without a leading underscore. */
export interface StateMembers {
  /** Makes the identity of a new account or device, with 20 prekeys. */
  init(): Promise<Client>;
  /** Valid once an identity exists. The result holds every secret of the account. */
  serializeState(): ClientState;
  /** Takes sessions, keys and positions of an older state of the same account; false when it is another's. */
  adoptSessionsFrom(state: ClientState | null | undefined): boolean;
  /** One diagnostics line for the host. Never a secret, an address of the socket or a state. */
  _log(line: string): void;
}

/** What only areas use: hosts don't see it. */
export interface SeenEnvelopes {
  seenKey(envelope: SeenFields): string | null;
  isSeen(envelope: SeenFields): boolean;
  /** In memory only, until the host has stored the text. */
  markSeen(envelope: SeenFields): void;
}

export type SeenFields = Pick<Envelope, 'msgId' | 'from' | 'fromDevice' | 'toDevice'>;
