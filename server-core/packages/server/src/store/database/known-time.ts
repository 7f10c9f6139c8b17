import { EARLIEST_NOW } from '@tarvesk/basics';

/**
 * Some computers start without the right time and learn it minutes later. Messages dated meanwhile would seem decades
 * old, and be deleted for their age. Until the clock is right, the time goes on from `lastOn`, when the homeserver last
 * noted it.
 */
export function knownTime(clock: () => number, lastOn: number): () => number {
  const opened = performance.now();
  const latest = Math.max(lastOn, clock());
  return () => {
    const time = clock();
    const isLost = time < EARLIEST_NOW && latest >= EARLIEST_NOW;
    return isLost ? latest + Math.floor(performance.now() - opened) : time;
  };
}
