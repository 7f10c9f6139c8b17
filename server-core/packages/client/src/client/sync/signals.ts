/** Short-lived signals between the user's connected devices: they tell which chat is on the screen of which device. */
import { sealJSON } from '@tarvesk/crypto';
import { CLIENT, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { OwnDeviceSync, SyncMembers } from './types.ts';

const PATH = `${CLIENT}self/signal`;

export function selfSignals(c: Client) {
  /** By chat, the other device that has it on the screen. */
  const focus = new Map<string, { dev: string; until: number }>();

  return {
    async selfSignal(obj) {
      const { unknownPaths } = c.link.connection;
      if (!c.deviceId || unknownPaths.has(PATH)) return false;
      const key = c.sync.key();
      if (!key) return false;
      try {
        const data = sealJSON(key, { ...obj, dev: c.deviceId, at: c.nowMs() });
        await c._post(PATH, { device: c.deviceId, data });
        return true;
      } catch (error) {
        if (statusOf(error) === 404) unknownPaths.add(PATH);
        return false;
      }
    },

    chatFocus: (peer, ttlMs = 120_000) =>
      c.selfSignal({ t: 'chat-focus', peer: peer || null, until: peer ? c.nowMs() + ttlMs : 0 }),

    chatOpenElsewhere: (peer) => (focus.get(peer)?.until ?? 0) > c.nowMs(),

    sync: {
      takeSignal({ data }) {
        const signal = c.sync.open(data);
        if (!signal || signal.dev === c.deviceId || signal.t !== 'chat-focus') return;

        const dev = textOr(signal.dev, '');
        const peer = nonEmpty(signal.peer);
        const until = numberOr(signal.until, 0);
        for (const [chat, shown] of focus) if (shown.dev === dev) focus.delete(chat);
        if (peer && until > c.nowMs()) focus.set(peer, { dev, until });
        c.delivery.emit({ kind: 'chat-focus', peer, until, device: dev || null });
      },
    },
  } satisfies Partial<SyncMembers> & { sync: Partial<OwnDeviceSync> };
}
