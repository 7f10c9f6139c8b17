/** The unit that homeservers store and deliver: routing fields in clear, one sealed body. */
import type { EkBox, EkPayload, Handshake, RatchetMessage } from '@tarvesk/crypto';
import type { RoutingFields } from '@tarvesk/wire';

export interface Envelope extends RoutingFields {
  type: 'message' | 'room-message';
  /** "hs": the envelope holds no message, and only begins a new session. */
  kind?: 'selfsync' | 'ek-share' | 'ek-request' | 'hs';
  fromDevice?: string;
  /** An object for the user's other devices, sealed with the key that they share. */
  selfsync?: string;
  sched?: 1;
  ek?: { id: string };
  payload?: EkPayload | RatchetMessage;
  handshake?: Handshake;
  share?: EkBox;
  req?: { owner: string; ids: string[] };
  want?: readonly string[];
  rkTs?: number;
  rkSig?: string;
  edit?: true;
}

/** An envelope as it arrives. The homeserver vouches for its sender; everything else is only the sender's claim. */
export type ReceivedEnvelope = Envelope & { from: string };

/** A stored row of the account's feed. */
export interface FeedRow {
  envelope: ReceivedEnvelope;
  seq: number;
  at: number | null;
}
