/**
 * Simulates the networks of two callers, each behind its own address. Delay, loss, reordering and blocked directions come from
 * a seed, and either side can move to another network during a call.
 */
import { createSocket, type Socket as UdpSocket } from 'node:dgram';
import { once } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import type { TestContext } from 'node:test';
import { listen } from './ports.ts';

const LOCAL = '127.0.0.1';
/** The delay of a stream by a lost segment: everything behind it waits for the repeat. */
const REPEAT_MS = 200;

export interface Weather {
  delayMs: number;
  /** Datagrams can overtake each other by up to this time. */
  jitterMs: number;
  loss: number;
  /** Blocks datagrams alone. Streams go on. */
  udpUpBlocked: boolean;
  udpDownBlocked: boolean;
}

export type CallerNetwork = Awaited<ReturnType<typeof callerNetwork>>;

export async function callerNetwork(t: TestContext, random: () => number) {
  const weather: Weather = {
    delayMs: 15,
    jitterMs: 0,
    loss: 0,
    udpUpBlocked: false,
    udpDownBlocked: false,
  };
  const closers: (() => void)[] = [];
  t.after(() => {
    for (const close of closers) close();
  });

  const closed = new WeakSet<UdpSocket>();
  function leave(socket: UdpSocket): void {
    if (!closed.has(socket)) socket.close();
    closed.add(socket);
  }

  async function udpSocket(): Promise<UdpSocket> {
    const socket = createSocket('udp4').on('error', () => {});
    closers.push(() => leave(socket));
    await once(socket.bind(0, LOCAL), 'listening');
    return socket;
  }

  function datagram(isBlocked: boolean, deliver: () => void): void {
    if (isBlocked || random() < weather.loss) return;
    setTimeout(deliver, weather.delayMs + random() * weather.jitterMs).unref();
  }

  /** The port of the program behind this network, learnt from its first datagram. */
  let inside = 0;
  /** For each remote port a local socket, which the program behind this network talks to. */
  const gates = new Map<number, Promise<UdpSocket>>();
  let outside = await openOutside();

  async function openOutside(): Promise<UdpSocket> {
    const socket = await udpSocket();
    return socket.on('message', (data, { port }) =>
      datagram(weather.udpDownBlocked, async () => {
        const gate = await gateOf(port);
        if (!closed.has(gate) && socket === outside && inside) gate.send(data, inside, LOCAL);
      }),
    );
  }

  function gateOf(port: number): Promise<UdpSocket> {
    const known = gates.get(port);
    if (known) return known;
    const opened = udpSocket().then((socket) =>
      socket.on('message', (data, from) => {
        inside = from.port;
        const by = outside;
        datagram(weather.udpUpBlocked, () => {
          if (!closed.has(by) && by === outside) by.send(data, port, LOCAL);
        });
      }),
    );
    gates.set(port, opened);
    return opened;
  }

  const streams = new Set<{ isSilent: boolean; sockets: Socket[] }>();

  function carry(from: Socket, to: Socket, stream: { isSilent: boolean }): void {
    let at = 0;
    from.on('data', (chunk) => {
      const wait = weather.delayMs + (random() < weather.loss ? REPEAT_MS : 0);
      at = Math.max(at, performance.now() + wait);
      setTimeout(() => {
        if (!stream.isSilent) to.write(chunk);
      }, at - performance.now()).unref();
    });
    from.on('error', () => {});
    from.on('close', () => {
      if (!stream.isSilent) to.destroy();
    });
  }

  return {
    weather,
    /** The local port that stands for somebody's remote port. */
    udpPort: async (port: number): Promise<number> => (await gateOf(port)).address().port,
    /** The port at which others see the program now. */
    publicPort: (): number => outside.address().port,
    async tcpPort(port: number): Promise<number> {
      const server = createServer({ noDelay: true }, (client) => {
        const upstream = connect({ port, host: LOCAL, noDelay: true });
        const stream = { isSilent: false, sockets: [client, upstream] };
        streams.add(stream);
        carry(client, upstream, stream);
        carry(upstream, client, stream);
      });
      closers.push(() => {
        server.close();
        for (const { sockets } of streams) for (const socket of sockets) socket.destroy();
      });
      return listen(server);
    },
    /** Moves to another network, with a new address. Old connections stay open, but nothing comes through them any more. */
    async move(): Promise<void> {
      const old = outside;
      outside = await openOutside();
      leave(old);
      for (const stream of streams) stream.isSilent = true;
    },
  };
}
