/** When drives were last seen, and how long the absent ones are waited for. */
import type { Timing } from '../constants.ts';

export class DriveClock {
  readonly #graceMs: number;
  readonly #timing: Timing;
  readonly #seen = new Map<string, number>();
  /** Ends of announced maintenance. */
  readonly #maintenance = new Map<string, number>();

  constructor(graceMs: number, timing: Timing) {
    this.#graceMs = graceMs;
    this.#timing = timing;
  }

  see(driveId: string, now = Date.now()): void {
    this.#seen.set(driveId, Math.max(now, this.#seen.get(driveId) ?? 0));
  }

  /** An end that isn't ahead ends the maintenance; a long one is cut. */
  setMaintenance(driveId: string, until: unknown, now = Date.now()): void {
    const end = Math.min(Number(until) || 0, now + this.#timing.MAINT_MAX_MS);
    if (end > now) this.#maintenance.set(driveId, end);
    else this.#maintenance.delete(driveId);
  }

  /** 0 while there is none. */
  maintenanceEnd(driveId: string, now = Date.now()): number {
    const end = this.#maintenance.get(driveId) ?? 0;
    return end > now ? end : 0;
  }

  /** Whether an absent drive is still waited for. */
  readonly inGrace = (driveId: string, now: number): boolean => {
    if (this.maintenanceEnd(driveId, now) > 0) return true;
    const seen = this.#seen.get(driveId);
    // Noted while the clock was ahead: the waiting begins anew.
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
