/** No clock that is right shows less. */
const EARLIEST = Date.UTC(2026, 6);

/**
 * A computer that starts without the time learns it minutes later, or when somebody sets it. Whatever was dated until then would
 * seem to have outlived its time at once: so long the time goes on from `lastOn`, when the server noted it last.
 */
export function knownTime(clock: () => number, lastOn: number): () => number {
  const opened = performance.now();
  const latest = Math.max(lastOn, clock());
  return () => {
    const time = clock();
    const isLost = time < EARLIEST && latest >= EARLIEST;
    return isLost ? latest + Math.floor(performance.now() - opened) : time;
  };
}
