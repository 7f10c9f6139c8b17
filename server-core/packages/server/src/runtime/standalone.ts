/** What the homeserver does when it has a process to itself: it gives back memory that it no longer needs. */
import { createSpareMemory } from '@tarvesk/platform';
import type { Area } from './home.ts';

export const standaloneArea = (): Area => ({
  jobs: [{ name: 'память', everyMs: 30_000, run: createSpareMemory() }],
});
