/**
 * The way of a message: from the decoder to the host's storage, and only then back to the homeserver as an acknowledgement.
 */

import type { QueueKind } from '@tarvesk/wire';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { DeletedMessages } from './deleted.ts';
import type { InboxGaps } from './inbox/gaps.ts';
import type { Commits } from './storing/commit.ts';
import type { ReadingPosition } from './storing/reading-position.ts';
import type { UnhandledEvents } from './unhandled.ts';

/** How a sealed message has come. It may be opened later, and is confirmed then. */
export interface Arrival {
  readonly env: ReceivedEnvelope;
  readonly isEdit: boolean;
  /** Feed position, 0 for items without one. */
  readonly seq: number;
  /** When the homeserver stored the message. */
  readonly srvAt: number | null;
  /** The queue item that brought the envelope. It isn't acknowledged while the envelope waits. */
  readonly queue?: readonly [QueueKind, number];
}

export interface Undecrypted extends Arrival {
  /** Whether the message came while the device was away. */
  readonly isMissed: boolean;
  /** The tick of the retry timer at which the message came. */
  readonly since: number;
  /** What `sessionMark` gave when the message was last tried. */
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
  /** Whether the row is from the stored history, where copies of own messages count. */
  history?: boolean;
  /** Whether all rows before this one have come. */
  inOrder?: boolean;
  /** Whether the room has deleted the event's message meanwhile. */
  isOutlived?: (event: ClientEvent) => boolean;
}

/** The members that host apps call. */
export interface DeliveryMembers {
  commit(options?: { force?: boolean }): Promise<boolean>;
  /** Gives one page of the inbox as events. The host's callback doesn't get them. */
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
  /** The only way to the host's callback. `kept` is the copy in the saved state, for an event that comes again. */
  emit(event: ClientEvent, kept?: ClientEvent): unknown;
  /** Takes all events of the live link and the inbox. May return `PARKED`. An event that was never sealed has no arrival. */
  ingest(event: ClientEvent, arrival?: Arrival): unknown;
  /**
   * Opens a row of the feed, marks it as seen, hands it on and notes its position. All this happens in one turn, so
   * that a commit never splits it.
   */
  takeRow(row: FeedRow, options?: RowOptions): ClientEvent;
  /** Takes an edited message from the live link or the inbox. */
  takeEdit(envelope: ReceivedEnvelope, qid: number): void;
  track(item: Tracked): void;
  sendAck(): void;
  acknowledges(): boolean;
  firstWanted(): number;
  markConnecting(): void;
  /** Whether something that the homeserver stored at this time came while the device was away. */
  isMissed(at: number | null | undefined): boolean;
  prolongCatchUp(): void;
  endCatchUp(): void;
  /** Puts off a call to renew a session. False when the event is no such call, or can be obeyed at once. */
  deferSignal(event: ClientEvent): boolean;
  flushSignalsLater(ms: number): void;

  keepUndecrypted(arrival: Arrival): void;
  retryUndecrypted(): void;
  /** Ends the wait of a message of which another copy has opened. Gives its entry, and none for an edit. */
  clearUndecrypted(message: Pick<ClientEvent, 'msgId' | 'from'>): Undecrypted | undefined;
  /** Ends the wait of a message that nobody needs any more. */
  passOver(entry: Undecrypted): void;
  /** A text that changes whenever the session changes that opens the envelope. */
  sessionMark(env: ReceivedEnvelope): string;

  /** Reads a page of the inbox, and goes on until nothing is missing. */
  drain(): Promise<void>;
}
