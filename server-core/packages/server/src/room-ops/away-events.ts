/** Room events for users of other homeservers: one request for each, a few at a time to every server. */
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { turnOf } from '@tarvesk/service/shared-loop';
import { CHANNEL_EVENT, type Federation } from '../federation/index.ts';

const AT_ONCE = 8;
/** Of events that wait here for a slow server. What comes beyond is dropped: devices read the room again. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** Put into the outbox while the server is silent. The rest of its room there is for events that must arrive. */
const MAX_QUEUED_BYTES = 8 * 1024 * 1024;

export interface AwayEvent {
  readonly eventFor: (userId: string) => object;
  /** The size of the event's text. */
  readonly bytes: number;
  readonly durable: boolean;
  /** What the event tells the present state of: an older one that still waits needs no telling. */
  readonly stateOf?: string | undefined;
}

interface Waiting extends AwayEvent {
  readonly users: string[];
}

interface Lane {
  readonly waiting: Waiting[];
  waitingBytes: number;
  running: number;
  /** Since the server last answered. */
  queuedBytes: number;
}

export function createAwayEvents({ federationPost }: Pick<Federation, 'federationPost'>) {
  const lanes = new Map<string, Lane>();
  const runs = new Set<Promise<void>>();

  /** The next user to be told, and of what. */
  function next(lane: Lane): { to: string; event: Waiting } | null {
    const [event] = lane.waiting;
    const to = event?.users.pop();
    if (!event || to === undefined) return null;
    if (event.users.length === 0) {
      lane.waiting.shift();
      lane.waitingBytes -= event.bytes;
    }
    return { to, event };
  }

  /** Of a large room that changes often, the views alone would keep its posts waiting for hours. */
  function forgetOlder({ waiting }: Lane, stateOf: string): number {
    const at = waiting.findIndex((event) => event.stateOf === stateOf);
    const [older] = at < 0 ? [] : waiting.splice(at, 1);
    return older?.bytes ?? 0;
  }

  async function run(domain: string, lane: Lane): Promise<void> {
    // Each request is signed with the whole event in it: between two of them everybody else is served.
    for (;;) {
      await turnOf([domain]);
      const told = next(lane);
      if (!told) break;
      const { to, event } = told;
      const { bytes, durable } = event;
      const ev = event.eventFor(to);
      shareCanonicalBytes(ev);
      const queue = durable || lane.queuedBytes + bytes <= MAX_QUEUED_BYTES;
      const request = { to, ev, ...(durable && { durable }) };
      const result = await federationPost(domain, CHANNEL_EVENT, request, {
        queue,
        isAfterthought: durable,
      });
      if (result.ok) lane.queuedBytes = 0;
      else if (result.queued) lane.queuedBytes += bytes;
    }
    lane.running--;
    if (lane.running === 0 && lane.queuedBytes === 0) lanes.delete(domain);
  }

  /** Nobody waits, and failures concern nobody. */
  function sendAway(domain: string, users: readonly string[], event: AwayEvent): void {
    const lane = lanes.get(domain) ?? { waiting: [], waitingBytes: 0, running: 0, queuedBytes: 0 };
    lanes.set(domain, lane);
    if (event.stateOf !== undefined) lane.waitingBytes -= forgetOlder(lane, event.stateOf);
    if (!event.durable && lane.waitingBytes + event.bytes > MAX_WAITING_BYTES) return;
    lane.waiting.push({ ...event, users: [...users] });
    lane.waitingBytes += event.bytes;
    for (let free = Math.min(AT_ONCE - lane.running, users.length); free > 0; free--) {
      lane.running++;
      const running = run(domain, lane).finally(() => runs.delete(running));
      runs.add(running);
    }
  }

  return {
    sendAway,
    /** Resolves when everybody has been told, or their news waits in the outbox. */
    async settled(): Promise<void> {
      while (runs.size > 0) await Promise.all(runs);
    },
  };
}
