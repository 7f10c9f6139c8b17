/** Gives the memory of a busy time back: left alone, the runtime keeps the room for its garbage for good. */
import { performance } from 'node:perf_hooks';
import { getHeapSpaceStatistics } from 'node:v8';
import { collectGarbage } from './garbage.ts';

/** The start and any load make the room for new objects larger than this; a collection makes it small again. */
const SPARE_BYTES = 8 * 1024 * 1024;
/** The share of the time since the last look in which the event loop had work. */
const QUIET = 0.05;

const youngBytes = (): number =>
  getHeapSpaceStatistics().find(({ space_name }) => space_name === 'new_space')?.space_size ?? 0;

/** To be called now and then. A collection stops the program for a moment, so it waits until there is little to do. */
export function createSpareMemory(): () => void {
  let seen = performance.eventLoopUtilization();
  return () => {
    const { utilization } = performance.eventLoopUtilization(seen);
    seen = performance.eventLoopUtilization();
    if (utilization < QUIET && youngBytes() > SPARE_BYTES) collectGarbage('major');
  };
}
