/** Hides the node's HTTP in a tunnel that looks like any website: one frame is a whole request, one a whole answer. */

import type { Duplex } from 'node:stream';
import type { Server } from 'node:tls';
import { Pieces } from '@tarvesk/basics';
import { utf8 } from '@tarvesk/crypto/bytes';
import { MAX_FRAME } from '@tarvesk/transport';
import { createStealthServer, type StealthContext, type TlsPair } from '@tarvesk/transport/server';

export interface StealthFrontOptions {
  psk: string;
  tls: TlsPair;
  /** A new connection to the node for a request of the client at this address. */
  connect: (clientAddress: string) => Duplex;
  onProbe?: () => void;
}

const NO_ANSWER = utf8('HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n');
/** What the tunnel adds to an answer. */
const FRAME_OVERHEAD = 128;
/** Requests that one client may have open; each may be a frame of 16 MiB. */
const MOST_OPEN = 8;

/** Not listening yet. An answer ends when the node closes the connection, for which the client's request has to ask. */
export function createStealthFront({ psk, tls, connect, onProbe }: StealthFrontOptions): Server {
  function relay(payload: Uint8Array, reply: (bytes: Uint8Array) => void, ctx: StealthContext): void {
    const open = Number(ctx.openRequests ?? 0);
    if (open >= MOST_OPEN) {
      ctx.socket.destroy();
      return;
    }
    ctx.openRequests = open + 1;

    const answer = new Pieces();
    let length = 0;
    const node = connect(ctx.socket.remoteAddress ?? '');
    const finish = (bytes: Uint8Array) => {
      if (!node.destroyed) node.destroy();
      reply(bytes);
    };
    const hangUp = () => node.destroy();
    ctx.socket.once('close', hangUp);
    node.on('data', (chunk: Buffer) => {
      length += chunk.length;
      if (length > MAX_FRAME - FRAME_OVERHEAD) finish(NO_ANSWER);
      else answer.add(chunk);
    });
    node.once('end', () => finish(answer.whole()));
    node.once('error', () => finish(NO_ANSWER));
    node.once('close', () => {
      ctx.openRequests = Number(ctx.openRequests) - 1;
      ctx.socket.off('close', hangUp);
    });
    node.write(payload);
  }

  return createStealthServer({ psk, tls, onFrame: relay, ...(onProbe && { onProbe }) });
}
