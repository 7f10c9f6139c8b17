/** Gives back memory that the homeserver no longer needs, when it has a process to itself. */
import { createSpareMemory } from '@tarvesk/platform';
import type { Area } from './home.ts';

export const standaloneArea = (): Area => ({
  jobs: [{ name: 'память', everyMs: 30_000, run: createSpareMemory() }],
});
