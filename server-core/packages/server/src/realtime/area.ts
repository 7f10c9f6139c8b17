/** The live connections: of clients, and of calls that are relayed here. */
import { LIVE_PATH, RELAY_PATH } from '@tarvesk/wire';
import type { Area, Home } from '../runtime/home.ts';
import { createRepush, repushEveryMs, repushMsFromEnv } from './repush.ts';

export function realtimeArea({ store, live, hub, now }: Pick<Home, 'store' | 'live' | 'hub' | 'now'>): Area {
  const repushMs = repushMsFromEnv();
  const { repushUnacked } = createRepush({ store, live, repushMs, now });
  return {
    upgrades: { [LIVE_PATH]: hub.handleUpgrade },
    jobs: [
      { name: 'повторная отправка', everyMs: repushEveryMs(repushMs), run: repushUnacked },
      { name: 'пульс соединений', everyMs: 30_000, run: hub.heartbeat },
    ],
    stop: hub.close,
  };
}

export const callRelayArea = ({ relay }: Pick<Home, 'relay'>): Area => ({
  upgrades: { [RELAY_PATH]: relay.handleUpgrade },
  jobs: [{ name: 'пульс звонков', everyMs: 30_000, run: relay.heartbeat }],
  stop: relay.close,
});
