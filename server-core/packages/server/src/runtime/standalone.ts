/** What a homeserver does for the process that it has to itself. */
import { createSpareMemory } from '@tarvesk/platform';
import type { Area } from './home.ts';

export const standaloneArea = (): Area => ({
  jobs: [{ name: 'память', everyMs: 30_000, run: createSpareMemory() }],
});
