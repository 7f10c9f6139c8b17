/** Starts the bot API in a thread, without loading it here. */
import { Worker } from 'node:worker_threads';
import type { BotApiOptions } from './index.ts';

export const startBotThread = (options: BotApiOptions): Worker =>
  new Worker(new URL('worker.ts', import.meta.url), {
    workerData: options,
    // The bots' clients leave much short-lived data behind. With a larger limit it would fill the memory for longer.
    resourceLimits: { maxYoungGenerationSizeMb: 4 },
  });
