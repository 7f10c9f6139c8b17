/** The unit that homeservers store and deliver: routing fields in clear, one sealed body. */
import type { EkBox, EkPayload, Handshake, RatchetMessage } from '@tarvesk/crypto';

export type OuterType = 'message' | 'room-message';

export interface Envelope {
  type: OuterType;
  /** Absent on rekey signals only. */
  msgId?: string;
  to: string;
  /** Always overwritten by the homeserver with the authenticated sender. */
  from?: string;
  /** Absent: for every device of `to`. */
  toDevice?: string;
  fromDevice?: string;
  roomId?: string;
  kind?: 'selfsync' | 'ek-share' | 'ek-request';
  rekey?: true;
  selfsync?: string;
  sp?: string;
  sched?: 1;
  redeliver?: true;
  ek?: { id: string };
  payload?: EkPayload | RatchetMessage;
  handshake?: Handshake;
  share?: EkBox;
  req?: { owner: string; ids: string[] };
  want?: string[];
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
