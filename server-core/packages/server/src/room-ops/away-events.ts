/** Room events for users of other homeservers: one request for each, a few at a time to every server. */
import { FEDERATION } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';

const CHANNEL_EVENT = `${FEDERATION}channel-evt`;
const AT_ONCE = 8;
/** What may wait for one server, here and in the outbox. Beyond it events are dropped: devices read the room again. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;

interface AwayEvent {
  readonly to: string;
  readonly ev: object;
  readonly durable?: true;
}

interface Lane {
  running: number;
  waitingBytes: number;
  /** Put into the outbox since the server last answered. */
  queuedBytes: number;
  readonly waiting: { event: AwayEvent; bytes: number }[];
}

export function createAwayEvents({ federationPost }: Pick<Federation, 'federationPost'>) {
  const lanes = new Map<string, Lane>();

  async function run(domain: string, lane: Lane): Promise<void> {
    lane.running++;
    for (let next = lane.waiting.shift(); next; next = lane.waiting.shift()) {
      const { event, bytes } = next;
      lane.waitingBytes -= bytes;
      const queue = event.durable === true || lane.queuedBytes + bytes <= MAX_WAITING_BYTES;
      const result = await federationPost(domain, CHANNEL_EVENT, event, { queue });
      if (result.ok) lane.queuedBytes = 0;
      else if (result.queued) lane.queuedBytes += bytes;
    }
    lane.running--;
    if (lane.running === 0 && lane.queuedBytes === 0) lanes.delete(domain);
  }

  /** `bytes` is the size of the event's text. Nobody waits, and failures concern nobody. */
  return (domain: string, event: AwayEvent, bytes: number): void => {
    const lane = lanes.get(domain) ?? { running: 0, waitingBytes: 0, queuedBytes: 0, waiting: [] };
    lanes.set(domain, lane);
    if (!event.durable && lane.waitingBytes + bytes > MAX_WAITING_BYTES) return;
    lane.waiting.push({ event, bytes });
    lane.waitingBytes += bytes;
    if (lane.running < AT_ONCE) void run(domain, lane);
  };
}
