/** Notes who wrote when in slow rooms, and refuses who writes again too soon. `rooms/slow-mode` says how long the pause is. */
import { BoundedMap } from '@tarvesk/basics';
import { LONGEST_PAUSE_MS, pauseMs, type SlowKind } from '../rooms/index.ts';
import { Refusal, type RoomOpContext } from './context.ts';

interface Accepted {
  readonly at: number;
  readonly msgId: string;
}

const MAX_REMEMBERED = 100_000;

export function createSlowMode({ now }: { now: () => number }) {
  const lastOf = new BoundedMap<string, Accepted>({ max: MAX_REMEMBERED, ttlMs: LONGEST_PAUSE_MS, now });
  return {
    /**
     * Refuses a text that comes too soon. Otherwise the writer's next pause begins, so operations call this right
     * before they store the text. The same text may come again at once, since its first attempt may have failed.
     */
    assertTurn({ room, me }: Pick<RoomOpContext, 'room' | 'me'>, kind: SlowKind, msgId: string): void {
      const pause = pauseMs(room, me, kind);
      if (pause === 0) return;

      const key = JSON.stringify([kind, room.id, me]);
      const last = lastOf.get(key);
      if (last && msgId && last.msgId === msgId) return;
      const wait = last ? pause - (now() - last.at) : 0;
      if (wait > 0) {
        throw new Refusal('Медленный режим: подождите', {
          status: 429,
          code: 'slow-mode',
          details: { retryAfterSec: Math.ceil(wait / 1000) },
        });
      }
      lastOf.set(key, { at: now(), msgId });
    },
  };
}

export type SlowMode = ReturnType<typeof createSlowMode>;
