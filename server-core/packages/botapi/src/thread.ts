/** Starts the bot API in a thread, without loading it here. */
import { Worker } from 'node:worker_threads';
import type { BotApiOptions } from './index.ts';

export const startBotThread = (options: BotApiOptions): Worker =>
  new Worker(new URL('worker.ts', import.meta.url), {
    workerData: options,
    // Its clients leave much short-lived data behind, which would otherwise be kept in a larger space.
    resourceLimits: { maxYoungGenerationSizeMb: 4 },
  });
