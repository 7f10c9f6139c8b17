import { EARLIEST_NOW } from '@tarvesk/basics';

/**
 * A computer that starts without the time learns it minutes later, or when somebody sets it. Whatever was dated until then would
 * seem to have outlived its time at once: so long the time goes on from `lastOn`, when the server noted it last.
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
