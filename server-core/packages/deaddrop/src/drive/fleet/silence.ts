/**
 * Counts how long other nodes have been silent. The count goes on after a restart: this node may be off every night.
 */
import { type SmallFile, smallFile } from '../records/small-file.ts';
import type { Log } from '../types.ts';

export class Silence {
  /** When each node was last heard. The time in which this node itself was off doesn't count. */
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

  /** How long a node has been silent. For one that was never heard, the count begins with this call. */
  of(nodeId: string): number {
    const now = Date.now();
    const heard = this.#heard.get(nodeId);
    if (heard === undefined) this.#heard.set(nodeId, now);
    return now - (heard ?? now);
  }

  /**
   * Saves how long the nodes in `coordinators` have been silent. Others are forgotten: strangers can invent any number.
   */
  save(coordinators: ReadonlySet<string>): void {
    const now = Date.now();
    for (const nodeId of this.#heard.keys()) if (!coordinators.has(nodeId)) this.#heard.delete(nodeId);
    this.#file.write(Object.fromEntries([...this.#heard].map(([nodeId, heard]) => [nodeId, now - heard])));
  }
}
