/** The first line of every program that updates itself. Imports no file, so that it also guards a release that can't load. */
import { existsSync } from 'node:fs';

/**
 * Runs the guard, unless the guard has started this program. Does nothing outside a release. Never resolves when the guard
 * has brought the former release back. `entryUrl`: the entry script's `import.meta.url`.
 */
export async function guardFirst(entryUrl: string): Promise<void> {
  const starter = new URL('../../../start.mjs', entryUrl);
  if (existsSync(starter)) await (await import(starter.href)).mayLoad;
}
