/** Puts a bad line in front of a program on this machine. All its connections share one rate in each direction. */
import { createConnection, createServer, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { listen } from '../tests/ports.ts';

export interface LineQuality {
  /** Round trip, ms. */
  readonly rtt: number;
  readonly kbits: number;
  /** The share of packets that get lost. Each costs its connection one more round trip. */
  readonly loss: number;
}

export interface Line {
  readonly port: number;
  /** Bytes sent up and down so far, including the headers of packets. */
  readonly moved: { up: number; down: number };
  /** Makes all open connections dead without closing them, as after a change of network. */
  forget(): void;
  close(): void;
}

const PACKET = 1360;
const AROUND = 40;
/** How many bytes the sender's system takes before the sender has to wait. */
const SENDING = 64 * 1024;

interface Flow {
  readonly to: Socket;
  readonly from: Socket;
  readonly waiting: Buffer[];
  readonly onTheWay: Buffer[];
  bytes: number;
  /** When the connection's last packet arrives. Later ones come after it, since packets keep their order. */
  at: number;
  isDead: boolean;
}

/** One direction of the line. All connections take turns with their packets. */
function lane({ rtt, kbits, loss }: LineQuality, onSent: (bytes: number) => void) {
  const flows: Flow[] = [];
  let isRunning = false;
  let freeAt = 0;

  function takePacket(flow: Flow): Buffer {
    const whole = Buffer.concat(flow.waiting.splice(0));
    if (whole.length > PACKET) flow.waiting.push(whole.subarray(PACKET));
    flow.bytes = Math.max(0, whole.length - PACKET);
    if (flow.bytes < SENDING) flow.from.resume();
    return whole.subarray(0, PACKET);
  }

  async function run(): Promise<void> {
    isRunning = true;
    for (let flow = flows.shift(); flow; flow = flows.shift()) {
      const packet = takePacket(flow);
      if (flow.bytes > 0) flows.push(flow);
      const size = packet.length + AROUND;
      onSent(size);
      freeAt = Math.max(freeAt, performance.now()) + (size * 8) / kbits;
      flow.at = Math.max(flow.at, freeAt + rtt / 2 + (Math.random() < loss ? rtt : 0));
      flow.onTheWay.push(packet);
      // Each timer delivers the oldest packet and not its own, since timers of the same moment may run in any order.
      setTimeout(() => {
        const next = flow.onTheWay.shift();
        if (next && !flow.isDead) flow.to.write(next);
      }, flow.at - performance.now());
      if (freeAt - performance.now() > 1) await sleep(freeAt - performance.now());
    }
    isRunning = false;
  }

  return (from: Socket, to: Socket): Flow => {
    const flow: Flow = {
      from,
      to,
      waiting: [],
      onTheWay: [],
      bytes: 0,
      at: performance.now() + rtt,
      isDead: false,
    };
    from.on('data', (data: Buffer) => {
      if (flow.isDead) return;
      if (flow.bytes === 0) flows.push(flow);
      flow.waiting.push(data);
      flow.bytes += data.length;
      if (flow.bytes >= SENDING) from.pause();
      if (!isRunning) void run();
    });
    const end = () =>
      setTimeout(() => !flow.isDead && to.destroy(), Math.max(0, flow.at - performance.now()) + 5);
    from.on('close', end).on('error', () => {});
    return flow;
  };
}

export async function openLine(target: number, quality: LineQuality): Promise<Line> {
  const moved = { up: 0, down: 0 };
  const up = lane(quality, (bytes) => (moved.up += bytes));
  const down = lane(quality, (bytes) => (moved.down += bytes));
  let flows: Flow[] = [];
  const server = createServer((near) => {
    const far = createConnection(target, '127.0.0.1');
    flows = flows.filter(({ from }) => !from.destroyed);
    flows.push(up(near, far), down(far, near));
  });
  return {
    port: await listen(server),
    moved,
    forget() {
      for (const flow of flows) flow.isDead = true;
    },
    close() {
      server.close();
      for (const { from } of flows) from.destroy();
    },
  };
}
