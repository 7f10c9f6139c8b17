/** How often a participant may write where the room's owner has slowed the room down. */
import { BoundedMap } from '@tarvesk/basics';
import { canManage } from '../rooms/index.ts';
import { Refusal, type RoomOpContext } from './context.ts';

/** Each has a window of its own. */
type SlowKind = 'send' | 'post' | 'comment';

interface Accepted {
  at: number;
  msgId: string;
}

const LONGEST_MS = 3_600_000;
const MAX_REMEMBERED = 100_000;

export function createSlowMode({ now }: { now: () => number }) {
  const _slowLast = new BoundedMap<string, Accepted>({ max: MAX_REMEMBERED, ttlMs: LONGEST_MS, now });
  return {
    /**
     * Refuses while the caller must still wait; otherwise his next window starts. So ask after all other checks, right
     * before the message is stored. A repeat of the last message never waits: its first attempt may
     * have failed, or its answer was lost.
     */
    assertTurn({ room, me }: Pick<RoomOpContext, 'room' | 'me'>, kind: SlowKind, msgId: string): void {
      const { slowModeSec = 0 } = room;
      const isSlow = slowModeSec > 0 && (kind === 'comment' || room.type === 'group');
      if (!isSlow || canManage(room, me)) return;

      const key = JSON.stringify([kind, room.id, me]);
      const last = _slowLast.get(key);
      if (last && msgId && last.msgId === msgId) return;
      const wait = last ? slowModeSec * 1000 - (now() - last.at) : 0;
      if (wait > 0) {
        throw new Refusal('Медленный режим: подождите', {
          status: 429,
          code: 'slow-mode',
          details: { retryAfterSec: Math.ceil(wait / 1000) },
        });
      }
      _slowLast.set(key, { at: now(), msgId });
    },
  };
}

export type SlowMode = ReturnType<typeof createSlowMode>;
