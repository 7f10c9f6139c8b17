/** Gives memory back to the system after a busy time. The runtime by itself would keep it for good. */
import { performance } from 'node:perf_hooks';
import { getHeapSpaceStatistics } from 'node:v8';
import { collectGarbage } from './garbage.ts';

/** Under load the runtime's space for new objects grows beyond this. A garbage collection makes it small again. */
const SPARE_BYTES = 8 * 1024 * 1024;
/** A program is quiet when its event loop was busy for less than this share of the time. */
const QUIET = 0.05;

const youngBytes = (): number =>
  getHeapSpaceStatistics().find(({ space_name }) => space_name === 'new_space')?.space_size ?? 0;

/**
 * Returns a job to run now and then, which collects garbage. That stops the program for a moment, so it waits for a
 * quiet time.
 */
export function createSpareMemory(): () => void {
  let seen = performance.eventLoopUtilization();
  return () => {
    const { utilization } = performance.eventLoopUtilization(seen);
    seen = performance.eventLoopUtilization();
    if (utilization < QUIET && youngBytes() > SPARE_BYTES) collectGarbage('major');
  };
}
