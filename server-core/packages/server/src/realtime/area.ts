/** The live connections of clients. */
import { LIVE_PATH, PING_EVERY_MS } from '@tarvesk/wire';
import type { Area, Home } from '../runtime/home.ts';
import { createRepush, repushEveryMs, repushMsFromEnv } from './repush.ts';

export function realtimeArea({ store, live, hub, now }: Home): Area {
  const repushMs = repushMsFromEnv();
  const { repushUnacked } = createRepush({ store, live, repushMs, now });
  return {
    upgrades: { [LIVE_PATH]: hub.handleUpgrade },
    jobs: [
      { name: 'повторная отправка', everyMs: repushEveryMs(repushMs), run: repushUnacked },
      { name: 'пульс соединений', everyMs: PING_EVERY_MS, run: hub.heartbeat },
    ],
    stop: hub.close,
  };
}
