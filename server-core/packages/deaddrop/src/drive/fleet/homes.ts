/**
 * At which node each drive that has our chunks was last, kept over restarts. Else any node could name the drives of one
 * that is gone: their copies would look whole, and nobody would make them anew.
 */
import { type DriveHome, homeAfter, lastWordOf } from '@tarvesk/network';
import { type SmallFile, smallFile } from '../records/small-file.ts';
import type { Log } from '../types.ts';

export class DriveHomes {
  readonly #homes = new Map<string, DriveHome>();
  readonly #file: SmallFile;

  constructor(path: string, log: Log, now = Date.now()) {
    this.#file = smallFile(path, log, '[drive] места дисков не записаны');
    for (const [driveId, home] of Object.entries(this.#file.read() ?? {})) {
      const [nodeId, awayMs, signedAt] = Array.isArray(home) ? home : [];
      // Our own absence is nobody's.
      const seen = now - (Number(awayMs) || 0);
      this.keep(driveId, { nodeId: String(nodeId), signedAt: Number(signedAt) || 0, seen });
    }
  }

  /** The time of the drive's last word; 0 without one. */
  lastWord = (driveId: string, now = Date.now()): number => lastWordOf(this.#homes.get(driveId), now);

  /** False for a claim that is not to be believed. */
  claim(driveId: string, claim: DriveHome): boolean {
    const home = homeAfter(this.#homes.get(driveId), claim);
    if (home) this.#homes.set(driveId, home);
    return home !== undefined;
  }

  /** For a drive that nobody waits for. Its former word counts no more: whoever claims it could else keep it out for ever. */
  startAnew = (driveId: string, home: DriveHome): void => void this.#homes.set(driveId, home);

  /** Where this node itself knows the drive to be. */
  keep(driveId: string, home: DriveHome): void {
    this.#homes.set(driveId, {
      ...home,
      signedAt: Math.max(home.signedAt, this.lastWord(driveId, home.seen)),
    });
  }

  /** Strangers can name any number of drives: only those that matter are remembered. */
  prune(isNeeded: (driveId: string) => boolean): void {
    for (const id of this.#homes.keys()) if (!isNeeded(id)) this.#homes.delete(id);
  }

  save(now = Date.now()): void {
    const homes = [...this.#homes].map(([id, { nodeId, seen, signedAt }]) => [
      id,
      [nodeId, now - seen, signedAt],
    ]);
    this.#file.write(Object.fromEntries(homes));
  }
}
