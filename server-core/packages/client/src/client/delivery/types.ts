/** From the decoder to the host's storage, and only then back to the homeserver as an acknowledgement. */
import type { Fields, QueueKind } from '@tarvesk/wire';
import type { Timer } from '../../util/timers.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';

export interface Undecrypted {
  env: ReceivedEnvelope;
  extra: { kind: 'edit' } | null;
  at: number;
  srvAt: number | null;
  catchup: boolean;
  /** Feed position, 0 for items without one. */
  seq: number;
  /** The queue item that this envelope came with: not acknowledged while it waits here. */
  queue?: [QueueKind, number];
  lastSig: string;
}

export interface DeferredSignal {
  kind: 'hs' | 'rekey';
  from: string;
  fromDevice: string | null;
  want: Set<string>;
}

interface Tracked {
  seq?: number;
  qkind?: QueueKind | null;
  qid?: number;
  /** What the host's callback returned. */
  p?: unknown;
  /** Called once the host has stored what belongs to this item. */
  stored?: () => unknown;
}

interface RowOptions {
  /** Stored history: own sent copies count. */
  history?: boolean;
  /** False while rows before this one may still be missing. */
  inOrder?: boolean;
}

export interface DeliveryMembers {
  /** Unset before the first connection. */
  _caughtUp?: boolean;
  _svcDefer: Map<string, DeferredSignal>;
  _undec: Map<string, Undecrypted>;
  _undecT?: Timer | null;
  /** Feed positions of envelopes that nothing can open. Another try would break the session that was made since. */
  _givenUp: Set<number>;

  /** The only way to the host's callback. */
  _emit(event: ClientEvent | null): unknown;
  /** The merge point of the live link and the inbox; may return `PARKED`. */
  _ingest(item: ClientEvent | null): unknown;
  /** Decodes, marks as seen, hands on and registers one feed row, all in one turn: a commit never splits them. */
  _takeRow(row: FeedRow, options?: RowOptions): ClientEvent;
  /** An edited message, from the live link or the inbox. */
  _takeEdit(envelope: ReceivedEnvelope, qid: number): void;
  _track(item: Tracked): void;
  _trackQ(kind: QueueKind, frame: Fields, p: unknown): void;
  commit(options?: { force?: boolean }): Promise<boolean>;
  _scheduleCommit(ms?: number): void;
  _ackCeiling(seq: number): number;
  _sendAck(): void;
  _ackMode(): boolean;
  _sinceForConnect(): number;
  _markConnecting(): void;
  _bumpCatchup(): void;
  _endCatchup(): void;
  _deferSvc(signal: ClientEvent): void;
  _scheduleSvcFlush(ms: number): void;
  _flushSvc(): void;
  _dlvEvent(rec: Fields): EventOf<'delivery-status'>;
  _legacyEvent(rec: Fields): EventOf<'legacy'>;
  _loginEvent(rec: Fields): EventOf<'oauth-login'> | EventOf<'oauth-site'>;

  _bufferUndecrypt(
    msgId: string,
    env: ReceivedEnvelope,
    extra: { kind: 'edit' } | null,
    seq?: number,
    at?: number | null,
    queue?: [QueueKind, number],
  ): void;
  _retryUndecrypt(): void;
  /** Gives what no longer waits. */
  _clearUndecrypt(msgId: string, from?: string | null): Undecrypted | undefined;
  _sessSig(env: ReceivedEnvelope): string;

  /** One page of the inbox, decoded but not emitted. */
  receive(): Promise<ClientEvent[]>;
  _drainOnce(): Promise<void>;
}
