/** The live link: socket, polls, heartbeat, reconnect and frames. */
import type { Timer } from '../../util/timers.ts';
import type { EventSink } from '../types/host.ts';

/** One interface over the library client and the platform's plain socket. */
interface LiveSocket {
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

/** `compress` false: what travels is sealed already. */
export type OpenSocket = (
  url: string,
  handlers: SocketHandlers,
  options?: { readonly compress?: boolean },
) => LiveSocket;

interface ServerInfo {
  ok: boolean;
  error: string | null;
  ping: number;
  online: boolean;
  since: number;
  baseUrl: string;
  domain: string;
  version: unknown;
  registrationEnabled: boolean;
  requiresInvite: boolean;
  historyRetention: unknown;
  relayUrl: unknown;
}

export interface RealtimeMembers {
  _onEvent?: EventSink;
  _rtStop?: boolean;
  /** Counts connects, so that one that was overtaken or stopped while it waited gives up. */
  _connGen: number;
  ws: LiveSocket | null;
  _alive?: boolean;
  _hb?: Timer | null;
  _hbPongSeen?: boolean;
  _online?: boolean;
  _onlineSince?: number;
  _safety?: Timer | null;
  _poll?: Timer | null;
  _reconnectT?: Timer | null;
  /** Message and edit frames counted during catch-up. */
  _cuN: number;

  connectRealtime(onEvent: EventSink): Promise<LiveSocket | undefined>;
  disconnectRealtime(): void;
  connState(): { online: boolean; since: number };
  serverInfo(): Promise<ServerInfo>;
  pokeConnection(): void;
  forceReconnect(): void;
  _freshLoginInit(): Promise<void>;
  _scheduleReconnect(): void;
  _dropWs(): void;
  _startHeartbeat(): void;
  _stopHeartbeat(): void;
  _dropDead(): void;
  _setOnline(online: boolean): void;
  _startSafetyPoll(): void;
  _startPolling(onEvent?: EventSink): void;
  _stopFastPoll(): void;
  _kickDrain(): void;
  /** Freezes the cursor and has the inbox bring what the live link did not. */
  _leaveToInbox(): void;
  /** Takes one raw frame; never raises. */
  _handleFrame(raw: string | Uint8Array): void;
}
