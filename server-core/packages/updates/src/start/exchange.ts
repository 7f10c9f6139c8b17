/** Puts a release in the place of another by renaming, and back. */
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';

export interface Exchange {
  readonly app: string;
  /** The folder of the prepared release. If the exchange is undone, its files return there. */
  readonly root: string;
  /** The folder where the replaced files wait. */
  readonly prev: string;
  readonly entries: readonly string[];
  readonly added: readonly string[];
}

function move(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true });
  // Something may be left here from an earlier attempt. If it can't be removed, it is renamed.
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
 * Puts the former release back. The files in `prev` show how far the exchange has come. So this may be interrupted at
 * any point and called again.
 */
export function undoExchange({ app, root, prev, entries, added }: Exchange): void {
  for (const name of entries.toReversed()) {
    const [current, old] = [join(app, name), join(prev, name)];
    const isNew = added.includes(name) || existsSync(old);
    if (isNew && existsSync(current)) move(current, join(root, name));
    if (existsSync(old)) renameSync(old, current);
  }
}
