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

/** The class has plain fields and shared listeners, since tens of thousands of sockets are open at once. */
export class ClientSocket extends WebSocket {
  _userId = '';
  _deviceId: string | null = null;
  /** The hash of the login token. Empty when the login has ended. */
  _login = '';
  /** Whether the device confirms what it has stored. */
  _ack = false;
  /**
   * Whether the device confirms warnings about the account as well, and goes back to the inbox for all that a batch was too short
   * for. Older clients do neither: the next message would move them past the rest.
   */
  _acksWarnings = false;
  /** By room, the picture that was sent over this connection. Null: the device keeps no pictures, and needs them in each view. */
  _pictures: BoundedMap<string, string> | null = null;
  /** When the waiting records were last sent over this socket, or when it has shown that they arrived. */
  _pushAt = 0;
  /** When a ping was sent behind the waiting records, to see whether they arrive; 0 without one. */
  _askedAt = 0;
  _hasAnswered = false;
  /** Up to this position the device reads its messages from the inbox. */
  _leftUpTo = 0;
  /** Up to this position the device got its history when it connected. */
  _caughtUpTo = 0;
  /** The memory that waiting frames take, counted once it is worth it. */
  _held: HeldPart | null = null;
  /** The network socket below. */
  _link: Duplex | null = null;
}

/** Sends all that one turn of the event loop has for a device in one piece, since every write is a call into the system. */
function holdForThisTurn(link: Duplex): void {
  if (link.writableCorked > 0) return;
  link.cork();
  process.nextTick(() => link.uncork());
}

/**
 * Returns false when the socket takes nothing any more. `isShared`: the same bytes wait for many users, and are counted
 * elsewhere.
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
