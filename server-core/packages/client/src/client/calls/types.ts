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
  /** Gives up: nothing rings any more, and no leg stays open. */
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
  /** Rings the peer's devices. Wait for the "answer" with the `callId` of the result. */
  startCall(peer: string, options?: CallSetup & { readonly video?: boolean }): Promise<StartedCall>;
  /** `offer` is the event's `call`. */
  acceptCall(peer: string, offer: Fields, options?: CallSetup): Promise<Call>;
  /** For hosts that carry the media themselves. */
  callOffer(
    peer: string,
    offer: OwnOffer,
  ): Promise<OfferSent & { ticket: string | null; udp: UdpSettings | null }>;
  /** These two are repeated for a minute until they are out; the interface need not wait for it. */
  callAnswer(peer: string, callId: string): Promise<SendResult>;
  hangupCall(peer: string, callId: string): Promise<SendResult>;
  /** The user's other devices stop ringing. */
  callTaken(peer: string, callId: string, how?: 'answer' | 'decline'): Promise<void>;
  /** Asks the homeserver anew: its relays may have changed since the last call. */
  ensureRelay(): Promise<string | null>;
  /** Null: the homeserver gives none. A failed question raises: relays may refuse a call without a ticket. */
  relayTicket(callId: string): Promise<string | null>;
}

export interface Calls {
  /** Marks what is late, crossed or not of the call's parties, before the host sees it. */
  judge(event: ClientEvent): void;

  relays(): string[];
  udpSettings(): UdpSettings | null;
  fastestUdp(settings: UdpSettings | null): Promise<UdpSettings | null>;
}
