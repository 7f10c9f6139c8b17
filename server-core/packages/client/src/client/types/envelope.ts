/** The unit that homeservers store and deliver: routing fields in clear, one sealed body. */
import type { EkBox, EkPayload, Handshake, RatchetMessage } from '@tarvesk/crypto';
import type { RoutingFields } from '@tarvesk/wire';

export interface Envelope extends RoutingFields {
  type: 'message' | 'room-message';
  /** "hs": holds no message, only a new session. */
  kind?: 'selfsync' | 'ek-share' | 'ek-request' | 'hs';
  fromDevice?: string;
  /** Opens under the self key: a copy for the account's own devices. */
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

/** An envelope as it arrives: the homeserver has set its sender. The other members are the peer's word. */
export type ReceivedEnvelope = Envelope & { from: string };

/** A stored row of the account's feed. */
export interface FeedRow {
  envelope: ReceivedEnvelope;
  seq: number;
  at: number | null;
}
