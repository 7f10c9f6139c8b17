/**
 * The first line of every program that updates itself. This file imports none of the release, so that it also guards a
 * release that can't load.
 */
import { existsSync } from 'node:fs';

/**
 * Waits until `start.mjs` lets the release load. Does nothing outside a release. Never resolves when the former release
 * was brought back. `entryUrl` is the `import.meta.url` of the entry script.
 */
export async function guardFirst(entryUrl: string): Promise<void> {
  const starter = new URL('../../../start.mjs', entryUrl);
  if (existsSync(starter)) await (await import(starter.href)).mayLoad;
}
