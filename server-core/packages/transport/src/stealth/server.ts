/** The tunnel's server end. Callers who show the key exchange frames with it, all others see a web page. */
import type { TLSSocket } from 'node:tls';
import { networkOf } from '@tarvesk/basics/address-block';
import { holdMemory } from '@tarvesk/basics/memory';
import { bytesEqual } from '@tarvesk/crypto/bytes';
import { DECOY_PAGE } from './decoy.ts';
import { authToken, encodeFrame, frameKey, makeFrameDecoder, TOKEN_BYTES } from './frame.ts';
import { createStealthListener, type Place, showDecoy, type TlsPair } from './listener.ts';

/** What is known of one connection. The program behind the tunnel may keep state of its own here between frames. */
export interface StealthContext {
  readonly socket: TLSSocket;
  authed?: boolean;
  onClose?: () => void;
  [state: string]: unknown;
}

export interface StealthServerOptions {
  readonly psk: string;
  readonly tls: TlsPair;
  onFrame(payload: Uint8Array, reply: (bytes: Uint8Array) => void, ctx: StealthContext): void;
  /** Called when somebody has come without the key. */
  onProbe?(): void;
  /** How long a caller may take to show the key. A minute by default. */
  readonly admitWithinMs?: number;
  readonly maxStrangers?: number;
}

/** Makes a server that doesn't listen yet: the program binds it and handles its errors. */
export function createStealthServer(options: StealthServerOptions) {
  const { psk, tls, onFrame, onProbe, admitWithinMs, maxStrangers } = options;
  const [key, token] = [frameKey(psk), authToken(psk)];

  function serve(socket: TLSSocket, { admit, hold }: Place): void {
    const ctx: StealthContext = { socket };
    const unread = holdMemory('strangers', networkOf(socket.remoteAddress ?? ''), () => socket.destroy());
    const reply = (bytes: Uint8Array) => {
      if (socket.writable && !socket.write(encodeFrame(key, bytes), unread.frame(bytes.length)))
        socket.pause();
    };
    const feed = makeFrameDecoder(key, (payload) => onFrame(payload, reply, ctx), hold);
    /** Runs work for this connection. An error ends the connection, and not the program. */
    const take = (work: () => void) => {
      try {
        work();
      } catch {
        socket.destroy();
      }
    };

    socket.on('drain', () => socket.resume());
    socket.on('close', () => {
      unread.end();
      try {
        ctx.onClose?.();
      } catch {
        // The connection has ended, also when the program behind the tunnel fails to note it.
      }
    });
    socket.once('data', (first: Buffer) => {
      if (!bytesEqual(first.subarray(0, TOKEN_BYTES), token)) {
        showDecoy(socket, DECOY_PAGE);
        if (onProbe) take(onProbe);
        return;
      }
      ctx.authed = true;
      admit();
      socket.on('data', (chunk: Buffer) => take(() => feed(chunk)));
      take(() => feed(first.subarray(TOKEN_BYTES)));
    });
  }

  return createStealthListener({ tls, serve, admitWithinMs, maxStrangers });
}
