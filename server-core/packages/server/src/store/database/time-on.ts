/** For how long this server was on since something: while it is off or asleep, nobody hears of a thief or throws him out. */
import { DAY_MS } from '@tarvesk/basics';
import { restoresOf } from './after-restore.ts';
import { readList, type StoreCore } from './core.ts';

type Notes = Pick<StoreCore, '_meta'>;

/** More than lies between two notes. */
const NOTED_MS = 120_000;

/** The last time that it was off for more than a day. Nights count, or on a computer at home a day would take two. */
function lastPause(core: Notes, now: number): readonly number[] {
  const checkedAt = Number(core._meta('checked-at') ?? now);
  return now - checkedAt > DAY_MS ? [checkedAt, now] : readList<number>(core._meta('paused'));
}

export function msOnSince({ store, now }: { store: Notes; now: () => number }, at = 0): number {
  const [from = 0, until = 0] = lastPause(store, now());
  // A time that lies ahead was noted by a wrong clock.
  return Math.abs(now() - at) - (at < from + NOTED_MS && until <= now() ? until - from : 0);
}

/** Call it each minute. */
export function noteTime(core: Notes, now: number): void {
  core._meta('paused', JSON.stringify(lastPause(core, now)));
  core._meta('checked-at', String(now));
  const restores = restoresOf(core);
  const [from, until] = restores.at(-1) ?? [0, 0];
  // A clock that was behind the copy is right again.
  if (until < from && from < now)
    core._meta('restored', JSON.stringify([...restores.slice(0, -1), [from, now]]));
}
