/** One thread of talking people: every leg sends its frame each 20 ms, spread evenly over that time. */
import { parentPort, workerData } from 'node:worker_threads';
import { FRAME_BYTES, type Leg, OPEN } from './legs.ts';
import type { CallLoad, CallResult } from './load.ts';

const FRAME_MS = 20;
const { road, port, calls, seconds, id } = workerData as CallLoad;
const result: CallResult = { sent: 0, delays: [] };
const now = () => performance.timeOrigin + performance.now();

const onFrame = (frame: Uint8Array) => {
  const at = new DataView(frame.buffer, frame.byteOffset).getFloat64(0);
  if (at > 0) result.delays.push(now() - at);
};
const legs: Leg[] = [];
for (let call = 0; call < calls; call++)
  for (let end = 0; end < 2; end++) {
    const leg = await OPEN[road](port, `${id}-${call}`, onFrame);
    // Each end sends a first frame, so that the relay knows both before the measurement begins.
    leg.send(new Uint8Array(FRAME_BYTES));
    legs.push(leg);
    if (road === 'tls') await new Promise((next) => setTimeout(next, 2));
  }
parentPort?.postMessage('open');
await new Promise((go) => parentPort?.once('message', go));

if (seconds > 0) {
  const started = performance.now();
  const frame = Buffer.alloc(FRAME_BYTES);
  const total = (seconds * 1000 * legs.length) / FRAME_MS;
  while (result.sent < total) {
    const due = Math.min(total, ((performance.now() - started) / FRAME_MS) * legs.length);
    for (; result.sent < due; result.sent++) {
      frame.writeDoubleBE(now());
      legs[result.sent % legs.length]?.send(Uint8Array.from(frame));
    }
    await new Promise((next) => setTimeout(next, 1));
  }
  await new Promise((last) => setTimeout(last, 300));
}
for (const leg of legs) leg.close();
parentPort?.postMessage(result);
parentPort?.close();
