/** A little room for the moment when the disk is full: whoever takes something away has to write that down first. */
import { existsSync, rmSync, writeFileSync } from 'node:fs';

export const createReserve = (file: string, bytes: number) => ({
  keepReserve(): void {
    try {
      if (!existsSync(file)) writeFileSync(file, Buffer.alloc(bytes, 1), { mode: 0o600 });
    } catch {
      // Kept once there is room again.
      rmSync(file, { force: true });
    }
  },

  /** Gives its room away. False when there is none. */
  freeReserve(): boolean {
    if (!existsSync(file)) return false;
    rmSync(file);
    return true;
  },
});
