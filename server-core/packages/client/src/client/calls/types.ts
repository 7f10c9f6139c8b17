/** Calls, for hosts and for other areas of the client. */
import type { Fields } from '@tarvesk/wire';
import type { SendResult } from '../messages/types.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Call } from './leg/call.ts';
import type { LegHooks, PathHooks, UdpSettings } from './leg/types.ts';

export type CallMedia = 'audio' | 'video';

export interface CallSetup extends LegHooks, PathHooks {
  /** The user's switch for UDP. Only when both sides have it on, the call may leave its relay. */
  readonly udp?: boolean;
  /** Aborts the set-up: the peer's devices stop ringing, and no leg stays open. */
  readonly signal?: AbortSignal | undefined;
}

type OfferSent = Pick<SendResult, 'delivered' | 'queued'>;

export interface StartedCall extends OfferSent {
  readonly call: Call;
  readonly callId: string;
}

export interface OwnOffer {
  /** 8 to 64 hex digits: calls with other ids get no ticket. */
  readonly callId: string;
  readonly mediaKey: string;
  readonly media?: CallMedia;
  readonly udp?: boolean;
}

export interface CallMembers {
  /**
   * Rings the peer's devices. Wait for the "answer" with the `callId` of the result. When none has come after a minute, the host
   * app calls `hangupCall`.
   */
  startCall(peer: string, options?: CallSetup & { readonly video?: boolean }): Promise<StartedCall>;
  /** Takes a call. `offer` is the field `call` of the event that announced it. */
  acceptCall(peer: string, offer: Fields, options?: CallSetup): Promise<Call>;
  /** Sends the offer alone, for host apps that carry the media themselves. */
  callOffer(
    peer: string,
    offer: OwnOffer,
  ): Promise<OfferSent & { ticket: string | null; udp: UdpSettings | null }>;
  /** `callAnswer` and `hangupCall` are repeated for a minute until they succeed. The interface need not wait for that. */
  callAnswer(peer: string, callId: string): Promise<SendResult>;
  hangupCall(peer: string, callId: string): Promise<SendResult>;
  /** Tells the user's other devices to stop ringing. */
  callTaken(peer: string, callId: string, how?: 'answer' | 'decline'): Promise<void>;
  /** Asks the homeserver for its relays, which may have changed since the last call. */
  ensureRelay(): Promise<string | null>;
  /**
   * Gets the ticket that relays want to see. Null when the homeserver gives none or doesn't answer: the call is then
   * tried without one.
   */
  relayTicket(callId: string): Promise<string | null>;
}

export interface Calls {
  /** Marks signals that are late, crossed, or from outside the call, before the host app sees them. */
  judge(event: ClientEvent): void;

  relays(): string[];
  udpSettings(): UdpSettings | null;
  fastestUdp(settings: UdpSettings | null): Promise<UdpSettings | null>;
}
