/** The live link: socket, polls, heartbeat, reconnect and frames. */
import type { QueueKind } from '@tarvesk/wire';
import type { EventSink } from '../types/host.ts';
import type { Connection } from './connection.ts';

/** One interface over the library client and the platform's plain socket. */
export interface LiveSocket {
  readonly open: boolean;
  /** False on plain sockets: no protocol-level ping. */
  readonly pings: boolean;
  /** What waits to be sent. */
  readonly backlogBytes: number;
  send(data: string | Uint8Array): void;
  ping(): void;
  /** Ends the connection; the down handler runs. */
  terminate(): void;
  /** Ends it without any further callback. */
  discard(): void;
}

export interface SocketHandlers {
  open(): void;
  message(data: string | Uint8Array): void;
  pong(): void;
  /** With the error when there is one to tell. */
  down(error?: Error): void;
}

export interface SocketOptions {
  /** False: what travels is sealed already. */
  readonly compress?: boolean;
  /** A longer message ends the connection before it is held in memory. */
  readonly maxMessageBytes?: number;
}

export type OpenSocket = (url: string, handlers: SocketHandlers, options?: SocketOptions) => LiveSocket;

/** What hosts call. */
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

/** What only areas use: hosts don't see it. */
export interface LiveLink {
  onEvent?: EventSink;
  /** The present one. Before the first connect it stands for hosts that only ask. */
  connection: Connection;
  /** From the host's connect until it disconnects, or listens anew: the client's own reconnects leave it. */
  visit: Connection;
  /** When the present socket opened, by the clock that only runs forward; unset while none stands. */
  openedAt?: number | undefined;
  isOnline?: boolean;

  prepareLogin(): Promise<void>;
  reconnectLater(): void;
  /** After a silence a request was answered: a socket that is still to open may have gone down with the old line. */
  lineIsBack(): void;
  startHeartbeat(): void;
  /** Pings at once; a link that doesn't answer within seconds is replaced. */
  doubt(): void;
  setOnline(online: boolean): void;
  /** Polls the inbox from now on, as often as the present link needs. */
  poll(): void;
  /** Has the inbox bring what the live link did not: messages, which freezes the cursor, or the rest of a queue. */
  leaveToInbox(queue?: QueueKind): void;
  /** Takes one raw frame; never raises. */
  handleFrame(raw: string | Uint8Array): void;
}
