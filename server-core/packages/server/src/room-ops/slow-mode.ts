/** How often a participant may write where the room's owner has slowed the room down. */
import { BoundedMap } from '@tarvesk/basics';
import { canManage } from '../rooms/index.ts';
import { type RoomOpContext, type RoomOpResult, refuse } from './context.ts';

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
     * The refusal when the caller must still wait; otherwise null, and the caller's next window starts. So ask after all
     * other checks, right before the message is stored. A repeat of the last message never waits: its first attempt may
     * have failed, or its answer was lost.
     */
    refusal(
      { room, me }: Pick<RoomOpContext, 'room' | 'me'>,
      kind: SlowKind,
      msgId: string,
    ): RoomOpResult | null {
      const { slowModeSec = 0 } = room;
      const isSlow = slowModeSec > 0 && (kind === 'comment' || room.type === 'group');
      if (!isSlow || canManage(room, me)) return null;

      const key = JSON.stringify([kind, room.id, me]);
      const last = _slowLast.get(key);
      if (last && msgId && last.msgId === msgId) return null;
      const wait = last ? slowModeSec * 1000 - (now() - last.at) : 0;
      if (wait > 0) {
        return refuse(429, 'Медленный режим: подождите', 'slow-mode', {
          retryAfterSec: Math.ceil(wait / 1000),
        });
      }
      _slowLast.set(key, { at: now(), msgId });
      return null;
    },
  };
}

export type SlowMode = ReturnType<typeof createSlowMode>;
