/** Accepts the live connections of clients. */
import type { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { BoundedMap } from '@tarvesk/basics';
import { MAX_PICTURES } from '@tarvesk/crypto/picture-tag';
import { runPaced } from '@tarvesk/platform';
import { createSocketDoor, type Guest } from '@tarvesk/service/socket-door';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import type { RawData } from 'ws';
import { tokHash } from '../accounts/index.ts';
import type { Presence, PushWake } from '../presence/index.ts';
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';
import { ClientSocket, sendFrame } from './client-socket.ts';
import { createConnectPush } from './connect-push.ts';
import type { LiveSockets } from './live.ts';
import type { WaitingStore } from './waiting.ts';

const MAX_MESSAGE_BYTES = 64 * 1024;
/** The longest message of a client that is read. Clients send nothing but pings. */
const MAX_PING_BYTES = 256;

interface ClientHubOptions {
  store: WaitingStore & Store;
  live: LiveSockets;
  presence: Pick<Presence, 'isPresenceClient'>;
  wakeClosed: PushWake['wakeClosed'];
  clientIp?: Rules['clientIp'];
  now: () => number;
}

export function createClientHub(options: ClientHubOptions) {
  const { store, live, presence, wakeClosed, clientIp, now } = options;
  const sendPending = createConnectPush({ store, now });
  const { sockets, handleUpgrade, probe, close } = createSocketDoor({
    WebSocket: ClientSocket,
    maxMessageBytes: MAX_MESSAGE_BYTES,
    clientIp,
    userOf,
    serve: take,
  });

  function userOf(request: IncomingMessage): string | undefined {
    try {
      return store.getToken(tokenIn(queryOf(request)))?.userId;
    } catch {
      // The store could not answer. The login is looked up again once the socket is open.
      return undefined;
    }
  }

  /** Notes when the user was last there. Clients that report their activity are noted at each report, and not here. */
  function noteSeen(userId: string): void {
    try {
      if (!presence.isPresenceClient(userId)) store.setLastSeen(userId, now());
    } catch {
      // A failure of the database is ignored, since here it would end the process.
    }
  }

  function onMessage(this: ClientSocket, data: RawData): void {
    const ping = pingOf(data);
    if (ping) sendFrame(this, { type: 'pong', t: ping.t, now: now() });
  }

  function onPong(this: ClientSocket, data: Buffer): void {
    if (!this._askedAt || String(data) !== String(this._askedAt)) return;
    this._hasAnswered = true;
    this._pushAt = now();
  }

  /** Ends a device's connection. When its login has ended, nothing is noted: the account may be gone as well. */
  function leave(socket: ClientSocket): void {
    const { _userId, _deviceId, _login, _ack } = socket;
    live.remove(socket);
    socket._held?.end();
    socket._login = '';
    if (!_login) return;
    noteSeen(_userId);
    // While the socket was open, nobody woke the phone for new messages. If it was asleep, it has not got them.
    if (_deviceId && _ack) wakeClosed(_userId, _deviceId);
  }

  function onClose(this: ClientSocket): void {
    leave(this);
  }

  /** Where the device's history begins. A device that was restored from a copy has confirmed more than it holds. */
  function startOf(socket: ClientSocket, since: number): { from: number; ack?: number } {
    const { _userId, _deviceId } = socket;
    if (!socket._ack) return { from: since };
    store.setAckMode(_userId, _deviceId);
    // The device may know a former homeserver of this name, with a longer history. Its position must not confirm
    // messages that are still to come.
    const ack =
      store.getAck(_userId, _deviceId) ?? store.ackDevice(_userId, _deviceId, Math.min(since, store.safeSeq));
    if (since < ack) store.takeBackQueues(_userId, _deviceId, since);
    return { from: Math.min(since, ack), ack };
  }

  function serve(socket: ClientSocket, guest: Guest, query: URLSearchParams): void {
    // All connections share the same listeners, which find their connection in `this`.
    const events: EventEmitter = socket;
    const token = tokenIn(query);
    const login = store.getToken(token);
    if (!login) {
      guest.turnAway(4001, 'нет токена');
      return;
    }
    guest.admit({ user: [login.userId] });

    socket._userId = login.userId;
    socket._deviceId = login.deviceId || query.get('device') || null;
    socket._login = tokHash(token);
    // Clients without a device id would share one position, and each would confirm messages that the others have not seen.
    socket._ack = query.get('ack') === '1' && socket._deviceId !== null;
    socket._acksWarnings = socket._ack && query.get('warnings') === '1';
    if (query.get('pictures') === '1') socket._pictures = new BoundedMap({ max: MAX_PICTURES });
    live.add(socket);
    events.on('pong', onPong).on('message', onMessage).on('close', onClose);
    noteSeen(login.userId);

    const { from, ack } = startOf(socket, positionOf(query.get('since')));
    sendFrame(socket, { type: 'ready', ack });
    sendPending(socket, from);
  }

  function take(socket: ClientSocket, guest: Guest, request: IncomingMessage): void {
    socket._link = request.socket;
    try {
      serve(socket, guest, queryOf(request));
    } catch {
      // The database has failed, perhaps for a moment. The client connects again.
      socket.terminate();
    }
  }

  function beat(socket: ClientSocket): void {
    if (!probe(socket)) {
      leave(socket);
      socket.terminate();
      return;
    }
    if (socket._login && !store.aliveLogin(socket._login)) live.closeDeadLogins(socket._userId);
  }

  function* beats(): Generator<number> {
    for (const socket of sockets) {
      beat(socket);
      yield 1;
    }
  }

  return {
    sockets,
    handleUpgrade,
    /** Ends the connections that were silent since the last call, and those whose login has ended. */
    heartbeat: (): Promise<void> => runPaced(beats()),
    close(): void {
      for (const socket of sockets) leave(socket);
      close();
    },
  };
}

export type ClientHub = ReturnType<typeof createClientHub>;

const queryOf = ({ url }: IncomingMessage) => new URLSearchParams(url?.replace(/^[^?]*/, ''));
const tokenIn = (query: URLSearchParams): string => query.get('token') ?? '';

/** The last history number that the client has. 0 when it names none. */
function positionOf(text: string | null): number {
  const position = Math.floor(Number(text));
  return Number.isSafeInteger(position) && position > 0 ? position : 0;
}

function pingOf(data: RawData): { t: unknown } | null {
  if (!Buffer.isBuffer(data) || data.length > MAX_PING_BYTES) return null;
  const { type, t } = fieldsOf(parseJson(data.toString()));
  return type === 'ping' ? { t: t ?? 0 } : null;
}
