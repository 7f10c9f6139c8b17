/** Puts a release in the place of another by renaming, and back. */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';

export interface Exchange {
  readonly app: string;
  /** The prepared release, and where its names return to. */
  readonly root: string;
  /** The folder where the replaced files wait. */
  readonly prev: string;
  readonly entries: readonly string[];
  readonly added: readonly string[];
}

function move(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true });
  // Left over from an earlier end of the same release; what can't be removed steps aside.
  if (existsSync(to))
    try {
      rmSync(to, { recursive: true, force: true });
    } catch {
      renameSync(to, `${to}.stuck-${Date.now()}`);
    }
  renameSync(from, to);
}

export function exchange({ app, root, prev, entries }: Exchange): void {
  for (const name of entries) {
    if (existsSync(join(app, name))) move(join(app, name), join(prev, name));
    move(join(root, name), join(app, name));
  }
}

/**
 * The names that wait in `prev` show how far an exchange, or an earlier attempt to undo it, has come. So this can be
 * interrupted at any point and called again.
 */
export function undoExchange({ app, root, prev, entries, added }: Exchange): void {
  for (const name of entries.toReversed()) {
    const [current, old] = [join(app, name), join(prev, name)];
    const isNew = added.includes(name) || existsSync(old);
    if (isNew && existsSync(current)) move(current, join(root, name));
    if (existsSync(old)) renameSync(old, current);
  }
}
