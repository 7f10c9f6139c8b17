/** From the decoder to the host's storage, and only then back to the homeserver as an acknowledgement. */

import type { QueueKind } from '@tarvesk/wire';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { DeletedMessages } from './deleted.ts';
import type { InboxGaps } from './inbox/gaps.ts';
import type { Commits } from './storing/commit.ts';
import type { ReadingPosition } from './storing/reading-position.ts';
import type { UnhandledEvents } from './unhandled.ts';

/** How a sealed message has come. With this it can be opened later, and confirmed then. */
export interface Arrival {
  readonly env: ReceivedEnvelope;
  readonly isEdit: boolean;
  /** Feed position, 0 for items without one. */
  readonly seq: number;
  /** When the homeserver stored it. */
  readonly srvAt: number | null;
  /** The queue item that brought it: not acknowledged while the envelope waits. */
  readonly queue?: readonly [QueueKind, number];
}

export interface Undecrypted extends Arrival {
  /** The message came while the device was away. */
  readonly isMissed: boolean;
  /** The tick of the retry timer at which it came. */
  readonly since: number;
  /** The session's mark at the last attempt. */
  triedWith: string;
}

export interface Tracked {
  seq?: number;
  qkind?: QueueKind | null;
  qid?: number;
  /** What the host's callback returned. */
  p?: unknown;
  /** Called once the host has stored what belongs to this item. Returns how to undo it, should the write of the state fail. */
  stored?: () => (() => unknown) | undefined;
}

interface RowOptions {
  /** The row is from the stored history, where copies of own messages count. */
  history?: boolean;
  /** False while rows before this one may be missing. */
  inOrder?: boolean;
  /** Whether the event's room has deleted it meanwhile. */
  isOutlived?: (event: ClientEvent) => boolean;
}

/** The members that host apps call. */
export interface DeliveryMembers {
  commit(options?: { force?: boolean }): Promise<boolean>;
  /** One page of the inbox, decoded but not emitted. */
  receive(): Promise<ClientEvent[]>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface Delivery {
  readonly position: ReadingPosition;
  readonly gaps: InboxGaps;
  readonly deleted: DeletedMessages;
  readonly commits: Commits;
  readonly unhandled: UnhandledEvents;
  /** Whether the backlog of this connection has come; unset before the first one. */
  isCaughtUp?: boolean;
  undecrypted: Map<string, Undecrypted>;

  /**
   * Notes what the event deletes. False when the host must not get the event: its message was deleted, erased or replaced
   * meanwhile.
   */
  admit(event: ClientEvent): boolean;
  /** The only way to the host's callback. `kept`: what the saved state holds of an event that comes again. */
  emit(event: ClientEvent, kept?: ClientEvent): unknown;
  /** The merge point of the live link and the inbox; may return `PARKED`. What was never sealed has no arrival. */
  ingest(event: ClientEvent, arrival?: Arrival): unknown;
  /** Decodes, marks as seen, hands on and registers one feed row, all in one turn: a commit never splits them. */
  takeRow(row: FeedRow, options?: RowOptions): ClientEvent;
  /** An edited message, from the live link or the inbox. */
  takeEdit(envelope: ReceivedEnvelope, qid: number): void;
  track(item: Tracked): void;
  sendAck(): void;
  acknowledges(): boolean;
  firstWanted(): number;
  markConnecting(): void;
  /** Whether what was stored at this time came while the device was away. */
  isMissed(at: number | null | undefined): boolean;
  prolongCatchUp(): void;
  endCatchUp(): void;
  /** False when the event is no call to renew a session, or can be obeyed at once. */
  deferSignal(event: ClientEvent): boolean;
  flushSignalsLater(ms: number): void;

  keepUndecrypted(arrival: Arrival): void;
  retryUndecrypted(): void;
  /** Another copy has opened. Gives the entry of a message, and none for an edit. */
  clearUndecrypted(message: Pick<ClientEvent, 'msgId' | 'from'>): Undecrypted | undefined;
  /** Lets a waiting message go that nobody needs any more. */
  passOver(entry: Undecrypted): void;
  /** Changes with each change of the session that opens the envelope. */
  sessionMark(env: ReceivedEnvelope): string;

  /** Reads a page of the inbox, and goes on until nothing is missing. */
  drain(): Promise<void>;
}
