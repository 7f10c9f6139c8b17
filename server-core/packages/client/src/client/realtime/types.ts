/** The live link: socket, polls, heartbeat, reconnect and frames. */
import type { QueueKind } from '@tarvesk/wire';
import type { EventSink } from '../types/host.ts';
import type { Connection } from './connection.ts';

/** One interface for the socket of Node's library and that of other platforms. */
export interface LiveSocket {
  readonly open: boolean;
  /** False if the socket can't send pings of the WebSocket protocol. */
  readonly pings: boolean;
  /** How many bytes wait to be sent. */
  readonly backlogBytes: number;
  send(data: string | Uint8Array): void;
  ping(): void;
  /** Ends the connection; the down handler runs. */
  terminate(): void;
  /** Ends the connection; no handler runs any more. */
  discard(): void;
}

export interface SocketHandlers {
  open(): void;
  message(data: string | Uint8Array): void;
  pong(): void;
  /** The connection has ended, with an error if there was one. */
  down(error?: Error): void;
}

export interface SocketOptions {
  /** False where messages are sealed already: they can't be compressed. */
  readonly compress?: boolean;
  /** A longer message ends the connection before it is held in memory. */
  readonly maxMessageBytes?: number;
}

export type OpenSocket = (url: string, handlers: SocketHandlers, options?: SocketOptions) => LiveSocket;

/** The members that host apps call. */
export interface RealtimeMembers {
  ws: LiveSocket | null;
  /** Stays connected until `disconnectRealtime`, through breaks of the line too. */
  connectRealtime(onEvent: EventSink): Promise<LiveSocket | undefined>;
  disconnectRealtime(): void;
  connState(): { online: boolean; since: number };
  /** Looks at once whether the line still works, for example when the app comes to the foreground. */
  pokeConnection(): void;
  /** Connects anew, whatever the present line does. */
  forceReconnect(): void;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface LiveLink {
  onEvent?: EventSink;
  /** The present connection. Before the first connect, one that does nothing stands for it. */
  connection: Connection;
  /** Lasts from the host's connect until the host disconnects or listens anew, through all reconnects of the client itself. */
  visit: Connection;
  /** When the present socket opened, by the clock that only runs forward; unset while none stands. */
  openedAt?: number | undefined;
  isOnline?: boolean;

  prepareLogin(): Promise<void>;
  reconnectLater(): void;
  /** To be called when a request is answered after a silence. A socket that is still opening may be dead, and is replaced. */
  lineIsBack(): void;
  startHeartbeat(): void;
  /** Pings at once; a link that doesn't answer within seconds is replaced. */
  doubt(): void;
  setOnline(online: boolean): void;
  /** Polls the inbox from now on, as often as the present link needs. */
  poll(): void;
  /**
   * Has the inbox bring what the live link left out: the rest of a queue, or messages if none is named. Until these
   * have come, the reading position stands still.
   */
  leaveToInbox(queue?: QueueKind): void;
  /** Takes one raw frame; never raises. */
  handleFrame(raw: string | Uint8Array): void;
}
