/** How long participants have to wait between two texts in a slow room. `room-ops/slow-mode` notes who wrote when. */
import { canManage } from './roles.ts';
import type { RoomRecord } from './types.ts';

/** The pauses that a room can choose, in seconds. 0 means none. */
const PAUSES: readonly number[] = [0, 5, 10, 30, 60, 300, 900, 3600];
export const LONGEST_PAUSE_MS = Math.max(...PAUSES) * 1000;

/** The kinds of texts. Each has a pause of its own, so a member may post and then comment at once. */
export type SlowKind = 'send' | 'post' | 'comment';

export function slowModeSecOf(value: unknown): number {
  const seconds = Math.floor(Number(value));
  return PAUSES.includes(seconds) ? seconds : 0;
}

/** The pause between a user's texts. Owner and admins have none, and in a channel it is for comments only. */
export function pauseMs(room: RoomRecord, user: string, kind: SlowKind): number {
  const isSlowed = (kind === 'comment' || room.type === 'group') && !canManage(room, user);
  return isSlowed ? (room.slowModeSec ?? 0) * 1000 : 0;
}
