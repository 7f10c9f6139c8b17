/** When a device looks for what it has missed in its rooms: all looks that fall together are one. */
import { joinedAfresh } from '@tarvesk/basics';
import type { Timer } from '../../../util/timers.ts';
import type { Connection } from '../../realtime/connection.ts';

/** Homeservers that were silent are asked again after this pause, and after twice the last one each time that they still are. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;
const WITHOUT_LINK_MS = 15_000;

export interface LookSchedule {
  /** A look in all rooms, or in one that has a gap. Where an earlier one is due, that looks there as well. */
  soon(ms: number, roomId?: string): void;
  /** A homeserver was silent. */
  afterPause(): void;
  /** The line is back: silent homeservers may be reached now, and the app may be open for a moment only. */
  afresh(): void;
  /** Nobody tells of new posts while the live link is down. This may be called often. */
  withoutLink(): void;
}

/** `look` runs once at a time, as long as the visit lasts. */
export function lookSchedule(
  { after }: Connection,
  look: (rooms: readonly string[] | 'all') => Promise<void>,
): LookSchedule {
  let next: { readonly at: number; readonly timer: Timer } | null = null;
  let rooms: Set<string> | 'all' = new Set();
  let lookedAt = Number.NEGATIVE_INFINITY;
  let pauseMs = FIRST_PAUSE_MS;
  let wasSilent = false;

  const run = joinedAfresh(async () => {
    const wanted = rooms;
    rooms = new Set();
    if (wanted !== 'all') return look([...wanted]);
    lookedAt = performance.now();
    pauseMs = wasSilent ? Math.min(2 * pauseMs, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
    wasSilent = false;
    return look('all');
  });

  function soon(ms: number, roomId?: string): void {
    if (roomId === undefined) rooms = 'all';
    else if (rooms !== 'all') rooms.add(roomId);
    const at = performance.now() + ms;
    if (next && next.at <= at) return;
    next?.timer.stop();
    const begin = () => {
      next = null;
      return run();
    };
    next = { at, timer: after(ms, begin) };
  }

  return {
    soon,

    afterPause() {
      wasSilent = true;
      soon(pauseMs);
    },

    afresh() {
      pauseMs = FIRST_PAUSE_MS;
      wasSilent = false;
      soon(0);
    },

    withoutLink() {
      if (performance.now() - lookedAt > WITHOUT_LINK_MS) soon(0);
    },
  };
}
