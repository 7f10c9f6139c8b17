/** The first line of every program that updates itself. Imports no other file: a release that can't load is guarded all the same. */
import { existsSync } from 'node:fs';

/**
 * Takes the entry script's `import.meta.url`. Outside a release it does nothing; there it has the guard run, unless the
 * program was started through it. It never resolves when the guard went back to the release before.
 */
export async function guardFirst(entryUrl: string): Promise<void> {
  const starter = new URL('../../../start.mjs', entryUrl);
  if (existsSync(starter)) await (await import(starter.href)).mayLoad;
}
