/** Sending: sessions, fan-out, receipts, and whether a peer still exists. */
import type { Fields, GoneCode } from '@tarvesk/wire';
import type { Timer } from '../../util/timers.ts';
import type { Device } from '../devices/types.ts';
import type { Envelope, OuterType } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';

export interface SendTarget {
  /** Null: an account without a device registry. */
  deviceId: string | null;
  bundle: Device['bundle'] | null;
}

export interface SendResult {
  msgId: string;
  delivered: boolean;
  queued: boolean;
  stale?: true;
  gone?: GoneCode;
  deletedAt?: unknown;
  diedOn?: unknown;
  unreachable?: true;
  /**
   * Neither delivered nor queued: "offline", the homeserver's code or text, the code in `gone`, or "no-device" when the peer
   * has none.
   */
  reason?: string;
}

export interface PeerState {
  state: string;
  deletedAt?: unknown;
  diedOn?: unknown;
  stale?: true;
}

export interface SendOptions {
  silent?: boolean;
  /** A description of the quoted message; cut into shape by the library. */
  reply?: unknown;
  fwd?: unknown;
}

export interface ReadQueue {
  ids: string[];
  t: Timer | null;
  p: Promise<Fields | null>;
  res(reply: Fields | null): void;
}

export interface MessagesMembers {
  _pst: Map<string, PeerState & { _at: number }>;

  _addr(userId: string, deviceId?: string | null): string;
  _targetsFor(userId: string, maxAgeMs?: number): Promise<SendTarget[]>;
  _ensureAddrSession(userId: string, deviceId: string | null, bundle: SendTarget['bundle']): Promise<void>;
  _encryptForAddr(addr: string, plaintext: string): Pick<Envelope, 'type' | 'payload' | 'handshake'>;
  /** Writes `msgId` and `sts` into the object. `unstamped`: no `sts`, since nobody knows yet when it will be sent. */
  _envelopesFor(
    peerId: string,
    obj: Inner,
    outerType: OuterType,
    options?: { devMaxAgeMs?: number; unstamped?: boolean } | null,
  ): Promise<{ msgId: string; envs: Envelope[] }>;
  _sendWrapped(
    peerId: string,
    obj: Inner,
    outerType?: OuterType,
    options?: { redeliver?: boolean } | null,
  ): Promise<SendResult>;
  /**
   * Resolves also when nothing was sent: look at `delivered`, `queued` and `reason`; with `gone` no repeat will help. Only
   * `sendTextWithId` raises then.
   */
  send(peerId: string, text: string, preview?: unknown, options?: SendOptions | null): Promise<SendResult>;
  sendTextWithId(
    peerId: string,
    msgId: string,
    text: string,
    preview?: unknown,
    options?: SendOptions | null,
  ): Promise<SendResult>;
  peerState(peerId: string, options?: { fresh?: boolean }): Promise<PeerState>;
  peerStates(ids: readonly string[], options?: { fresh?: boolean }): Promise<Record<string, PeerState>>;
  _peerStateSet(peerId: string, state: PeerState): void;

  sendReceipt(to: string, msgIds: readonly string[], status: 'received' | 'read'): Promise<Fields | null>;
  markRead(peerId: string, msgIds: readonly string[], options?: { now?: boolean }): Promise<Fields | null>;
  flushReads(): Promise<void>;
  _maybeAck(event: ClientEvent | null): void;
  _flushAcks(): void;
}
