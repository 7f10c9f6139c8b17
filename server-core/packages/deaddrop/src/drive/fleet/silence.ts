/** How long other nodes have told nothing: counted over restarts, or a node that starts anew each night would never see one go. */
import { errorMessage, readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import type { Log } from '../types.ts';

/** By then its chunks have been taken over. */
const FORGET_MS = 60 * 24 * 60 * 60 * 1000;

export class Silence {
  /** When each node was last heard, as if this one had never been off: its own absence is nobody's silence. */
  readonly #heard = new Map<string, number>();
  readonly #path: string | undefined;
  readonly #log: Log;

  constructor(path: string | undefined, log: Log) {
    this.#path = path;
    this.#log = log;
    try {
      const saved = Object(JSON.parse((path && readIfPresent(path)) || '{}'));
      for (const [url, ms] of Object.entries(saved)) this.#heard.set(url, Date.now() - (Number(ms) || 0));
    } catch {
      // All are counted from now on.
    }
  }

  heard(url: string, now: number): void {
    this.#heard.set(url, now);
  }

  /** For a node that was never heard it begins with the first question. */
  of(url: string, now = Date.now()): number {
    const heard = this.#heard.get(url);
    if (heard === undefined) this.#heard.set(url, now);
    return now - (heard ?? now);
  }

  save(now = Date.now()): void {
    if (!this.#path) return;
    for (const [url, heard] of this.#heard) if (now - heard > FORGET_MS) this.#heard.delete(url);
    const silent = [...this.#heard].map(([url, heard]) => [url, now - heard]);
    try {
      writeFileAtomic(this.#path, JSON.stringify(Object.fromEntries(silent)));
    } catch (error) {
      this.#log(`[drive] молчание узлов не записано: ${errorMessage(error)}`);
    }
  }
}
