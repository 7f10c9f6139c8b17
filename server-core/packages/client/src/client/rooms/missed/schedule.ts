/** Decides when a device looks for missed posts in its rooms. Several reasons at once lead to one look. */
import { joinedAfresh } from '@tarvesk/basics';
import type { Timer } from '../../../util/timers.ts';
import type { Connection } from '../../realtime/connection.ts';

/** The pause before silent homeservers are asked again. It doubles each time, up to the longest one. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;
const WITHOUT_LINK_MS = 15_000;

export interface LookSchedule {
  /** Compares all rooms, or only `roomId`, after `ms`. If a comparison is due earlier, it is done then. */
  soon(ms: number, roomId?: string): void;
  /** Compares all rooms after a pause, because a homeserver was silent. */
  afterPause(): void;
  /** Compares all rooms at once, because the device is online again. The user may open the app only for a moment. */
  afresh(): void;
  /** Compares all rooms now and then while there is no live link. It may be called as often as the caller likes. */
  withoutLink(): void;
}

/** Runs `look` when a comparison is due, never twice at the same time. It ends when the host stops listening. */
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
