/** How drives have done as targets of copies: shown to their owners, and the reliable ones are read first. */
export interface DriveSpeedNote {
  /** Bytes a second, a moving average. */
  bps: number;
  fail: number;
}

const NONE: Readonly<DriveSpeedNote> = { bps: 0, fail: 0 };

export class DriveSpeeds {
  readonly #notes = new Map<string, DriveSpeedNote>();

  of = (driveId: string): Readonly<DriveSpeedNote> => this.#notes.get(driveId) ?? NONE;

  note(driveId: string, bytes: number, ms: number, ok: boolean): void {
    const { bps, fail } = this.of(driveId);
    const sample = ms > 0 ? bytes / (ms / 1000) : 0;
    const average = Math.round(bps === 0 ? sample : 0.7 * bps + 0.3 * sample);
    this.#notes.set(driveId, { bps: ok ? average : bps, fail: fail + (ok ? 0 : 1) });
  }

  prune(isKnown: (driveId: string) => boolean): void {
    for (const id of this.#notes.keys()) if (!isKnown(id)) this.#notes.delete(id);
  }
}
