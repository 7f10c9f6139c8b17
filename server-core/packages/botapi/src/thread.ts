/** Starts the bot API in a thread of its own, so that the homeserver's thread doesn't load it. */
import { Worker } from 'node:worker_threads';
import type { BotApiOptions } from './index.ts';

export const startBotThread = (options: BotApiOptions): Worker =>
  new Worker(new URL('worker.ts', import.meta.url), {
    workerData: options,
    // Short-lived data is collected often. Bots' clients leave much of it behind, which would fill the memory.
    resourceLimits: { maxYoungGenerationSizeMb: 4 },
  });
