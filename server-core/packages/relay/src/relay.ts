/** The stealth relay. Participants of calls reach it through a tunnel, and everybody else sees a small web site. */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { TLSSocket } from 'node:tls';
import type { Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { bytesEqual, concatBytes } from '@tarvesk/crypto/bytes';
import { isMain } from '@tarvesk/platform';
import { tlsPair } from '@tarvesk/platform/tls-cert';
import {
  authToken,
  encodeFrame,
  frameKey,
  makeFrameDecoder,
  SHORT_DECOY_PAGE,
  TOKEN_BYTES,
} from '@tarvesk/transport';
import { createStealthListener, type Place, showDecoy, type TlsPair } from '@tarvesk/transport/server';
import { type CallLeg, createCallTable, readJoinFrame } from './calls.ts';
import { runStealthRelay } from './programs.ts';

export interface RelayOptions {
  /** The key that the relay shares with all its clients. */
  readonly psk: string;
  readonly port?: number;
  readonly host?: string;
  /** Whether a participant may join a call with his ticket. Without this function everybody may. */
  readonly verify?: (callId: string, ticket: unknown) => boolean;
  readonly tls?: TlsPair;
  readonly log?: (line: string) => void;
  /** How long a connection may take to join a call. */
  readonly joinWithinMs?: number;
}

export type Relay = Awaited<ReturnType<typeof createRelay>>;

const MAX_LEGS = 16;

class StealthLeg implements CallLeg<Uint8Array> {
  readonly #socket: TLSSocket;
  readonly #key: Uint8Array;

  constructor(socket: TLSSocket, key: Uint8Array) {
    this.#socket = socket;
    this.#key = key;
  }

  get owner(): Owner {
    return networkOf(this.#socket.remoteAddress ?? '');
  }

  send(payload: Uint8Array, taken: () => void): void {
    if (this.#socket.writable) this.#socket.write(encodeFrame(this.#key, payload), taken);
  }

  drop(): void {
    this.#socket.destroy();
  }
}

export async function createRelay(options: RelayOptions) {
  const { psk, port = 0, host = '0.0.0.0', verify, log = console.log } = options;
  const [key, token] = [frameKey(psk), authToken(psk)];
  const tls = options.tls ?? tlsPair();
  const table = createCallTable<StealthLeg, Uint8Array>({ maxLegs: MAX_LEGS });

  function serve(socket: TLSSocket, { admit, hold }: Place): void {
    const leg = new StealthLeg(socket, key);
    let early: Uint8Array = new Uint8Array();

    function join(payload: Uint8Array): void {
      const wish = readJoinFrame(payload);
      if (!wish || (verify && verify(wish.callId, wish.ticket) !== true) || !table.join(wish.callId, leg))
        throw new Error('leg refused');
      admit();
    }
    const feed = makeFrameDecoder(
      key,
      (payload) => {
        if (table.has(leg)) table.forward(leg, payload);
        else join(payload);
      },
      hold,
    );
    /** Takes bytes from a participant. An error ends his connection, and not the relay. */
    const take = (chunk: Uint8Array) => {
      try {
        feed(chunk);
      } catch {
        socket.destroy();
      }
    };
    const awaitToken = (chunk: Uint8Array) => {
      early = concatBytes(early, chunk);
      if (early.length < TOKEN_BYTES) return;
      if (!bytesEqual(early.subarray(0, TOKEN_BYTES), token)) return showDecoy(socket, SHORT_DECOY_PAGE);
      socket.off('data', awaitToken).on('data', take);
      take(early.subarray(TOKEN_BYTES));
    };

    socket.on('data', awaitToken);
    socket.on('close', () => table.leave(leg));
  }

  const server = createStealthListener({ tls, serve, admitWithinMs: options.joinWithinMs });
  server.listen(port, host);
  await once(server, 'listening');
  // Without a listener, any later error would end the program. Open connections go on in spite of it.
  server.on('error', () => {});
  const bound = (server.address() as AddressInfo).port;
  log(`[relay] stealth-медиаретранслятор слушает :${bound} (все интерфейсы)`);

  return {
    server,
    port: bound,
    /** The present calls by id. */
    calls: table.calls,
    /** Ends the relay and the calls on it. */
    close: server.end,
  };
}

if (isMain(import.meta.url)) await runStealthRelay(createRelay);
