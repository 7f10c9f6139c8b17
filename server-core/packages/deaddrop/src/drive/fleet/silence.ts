/** How long other nodes have told nothing: counted over restarts, or a node that starts anew each night would never see one go. */
import { type SmallFile, smallFile } from '../records/small-file.ts';
import type { Log } from '../types.ts';

export class Silence {
  /** When each node was last heard, as if this one had never been off: its own absence is nobody's silence. */
  readonly #heard = new Map<string, number>();
  readonly #file: SmallFile;

  constructor(path: string, log: Log) {
    this.#file = smallFile(path, log, '[drive] молчание узлов не записано');
    for (const [nodeId, ms] of Object.entries(this.#file.read() ?? {}))
      this.#heard.set(nodeId, Date.now() - (Number(ms) || 0));
  }

  heard(nodeId: string, now: number): void {
    this.#heard.set(nodeId, now);
  }

  /** For a node that was never heard it begins with the first question. */
  of(nodeId: string): number {
    const now = Date.now();
    const heard = this.#heard.get(nodeId);
    if (heard === undefined) this.#heard.set(nodeId, now);
    return now - (heard ?? now);
  }

  /** Of `coordinators` alone, whose chunks we hold: anybody can make up others. */
  save(coordinators: ReadonlySet<string>): void {
    const now = Date.now();
    for (const nodeId of this.#heard.keys()) if (!coordinators.has(nodeId)) this.#heard.delete(nodeId);
    this.#file.write(Object.fromEntries([...this.#heard].map(([nodeId, heard]) => [nodeId, now - heard])));
  }
}
