/** Notes when drives were last seen, and says how long the node waits for absent ones. */
import type { Timing } from '../constants.ts';

export class DriveClock {
  readonly #graceMs: number;
  readonly #timing: Timing;
  readonly #seen = new Map<string, number>();
  /** When the announced maintenance of each drive ends. */
  readonly #maintenance = new Map<string, number>();

  constructor(graceMs: number, timing: Timing) {
    this.#graceMs = graceMs;
    this.#timing = timing;
  }

  see(driveId: string, now = Date.now()): void {
    this.#seen.set(driveId, Math.max(now, this.#seen.get(driveId) ?? 0));
  }

  /** Notes until when a drive is under maintenance, a day at most. A time in the past ends the maintenance. */
  setMaintenance(driveId: string, until: unknown, now = Date.now()): void {
    const end = Math.min(Number(until) || 0, now + this.#timing.MAINT_MAX_MS);
    if (end > now) this.#maintenance.set(driveId, end);
    else this.#maintenance.delete(driveId);
  }

  /** When the drive's maintenance ends; 0 when there is none. */
  maintenanceEnd(driveId: string, now = Date.now()): number {
    const end = this.#maintenance.get(driveId) ?? 0;
    return end > now ? end : 0;
  }

  /** Whether the node still waits for an absent drive. */
  readonly inGrace = (driveId: string, now: number): boolean => {
    if (this.maintenanceEnd(driveId, now) > 0) return true;
    const seen = this.#seen.get(driveId);
    // The drive was last seen while this node's clock was ahead. So the waiting begins anew.
    if (seen !== undefined && seen > Date.now()) this.#seen.set(driveId, now);
    return seen !== undefined && now - seen < this.#graceMs;
  };

  /** Forgets drives that nobody waits for any more. */
  prune(isPresent: (driveId: string) => boolean, now: number): void {
    const kept = Math.max(this.#timing.FLEET_STALE_MS, this.#graceMs);
    for (const [id, seen] of this.#seen) if (!isPresent(id) && now - seen > kept) this.#seen.delete(id);
    for (const [id, end] of this.#maintenance) if (end <= now) this.#maintenance.delete(id);
  }
}
