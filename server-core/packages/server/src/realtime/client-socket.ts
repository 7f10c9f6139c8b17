/** The live connection of a device. All that is sent on it passes here. */
import type { Duplex } from 'node:stream';
import type { BoundedMap, HeldPart } from '@tarvesk/basics';
import { holdMemory, NOTABLE_BYTES } from '@tarvesk/basics/memory';
import { WebSocket } from 'ws';

/**
 * The most bytes that wait for a slow device. An envelope of the largest size fits. A device that is further behind is
 * disconnected, and gets the rest when it returns.
 */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;

const AS_TEXT = { binary: false } as const;

/** A device's socket. Plain fields and shared listeners save memory, since tens of thousands are open at once. */
export class ClientSocket extends WebSocket {
  _userId = '';
  _deviceId: string | null = null;
  /** The hash of the login token. Empty when the login has ended. */
  _login = '';
  /** Whether the device confirms what it has stored. */
  _ack = false;
  /**
   * Whether the device also confirms warnings about the account, and reads in its inbox what was left out here. Older
   * clients do neither: after the next message they would never ask for the rest.
   */
  _acksWarnings = false;
  /** By room, the mark of the last picture sent over this connection. Null: the device keeps no pictures. */
  _pictures: BoundedMap<string, string> | null = null;
  /** When the unconfirmed records were last sent over this socket, or when the device has shown that they arrived. */
  _pushAt = 0;
  /** When a ping was sent behind the unconfirmed records. Its answer shows that they arrived. 0 without a ping. */
  _askedAt = 0;
  _hasAnswered = false;
  /** Up to this position the device reads its messages from the inbox. */
  _leftUpTo = 0;
  /** Up to this position the device got its history when it connected. */
  _caughtUpTo = 0;
  /** The memory that waiting frames take. Counted only from the first time that much waits. */
  _held: HeldPart | null = null;
  /** The network connection that carries the WebSocket. */
  _link: Duplex | null = null;
}

/** Sends all frames of one turn of the event loop in one piece, since each write takes time in the operating system. */
function holdForThisTurn(link: Duplex): void {
  if (link.writableCorked > 0) return;
  link.cork();
  process.nextTick(() => link.uncork());
}

/**
 * Sends a frame. False when the socket takes nothing any more. `isShared`: the text is in memory once for many users,
 * so it isn't counted for this one.
 */
export function sendText(
  socket: ClientSocket,
  text: string | Buffer,
  isShared = typeof text !== 'string',
): boolean {
  if (socket.readyState !== WebSocket.OPEN) return false;
  if (socket.bufferedAmount > MAX_WAITING_BYTES) {
    socket.terminate();
    return false;
  }
  if (socket._link) holdForThisTurn(socket._link);
  const bytes = isShared ? 0 : text.length;
  if (socket.bufferedAmount + bytes < NOTABLE_BYTES) {
    socket.send(text, AS_TEXT);
    return true;
  }
  socket._held ??= holdMemory('users', [socket._userId], () => socket.terminate());
  socket.send(text, AS_TEXT, socket._held.frame(bytes));
  return socket.readyState === WebSocket.OPEN;
}

export const sendFrame = (socket: ClientSocket, frame: object): boolean =>
  sendText(socket, JSON.stringify(frame));

/** Tells the device to read its messages up to `seq` from the inbox. */
export function leaveToInbox(socket: ClientSocket, seq: number): boolean {
  socket._leftUpTo = seq;
  return sendFrame(socket, { type: 'backlog', more: true });
}
