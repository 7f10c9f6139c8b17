/** Puts a prepared release in the place of the running one, with the way back written down before anything moves. */
import { existsSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { syncFolder } from '@tarvesk/platform';
import { rmForce } from './force-remove.ts';
import { exchange, undoExchange } from './start/exchange.ts';
import { JOURNAL, PENDING, type Pending, writeJson } from './start/records.ts';

export interface Installation extends Pick<Pending, 'entries' | 'version' | 'from'> {
  readonly app: string;
  /** The folder with the updater's own files, on the same disk as the release. */
  readonly folder: string;
  /** The prepared release, inside `folder`. */
  readonly root: string;
  /** The operator's own files and folders: data, media, settings, keys. */
  readonly keep: readonly string[];
  readonly log: (line: string) => void;
}

/** Resolves the symbolic links in a path. If the file doesn't exist yet, those of its folder are resolved. */
function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return dirname(path) === path ? path : join(realPath(dirname(path)), basename(path));
  }
}

/** Refuses an update that would carry away the operator's files: inside the old release they would later be deleted. */
export function refuseToCarryAway(app: string, entries: readonly string[], keep: readonly string[]): void {
  for (const path of keep) {
    const real = realPath(resolve(path));
    const entry = entries.find((name) => `${real}${sep}`.startsWith(`${realPath(join(app, name))}${sep}`));
    if (entry) throw new Error(`«${path}» лежит внутри «${entry}», которую заменит обновление: перенесите`);
  }
}

/** Puts the new release in place, on trial. If that fails, it throws, and the old release is back in its place. */
export async function installRelease(installation: Installation): Promise<void> {
  const { app, folder, root, entries, version, from, keep, log } = installation;
  refuseToCarryAway(app, entries, keep);

  const prev = join(folder, 'prev');
  // A left-over folder `failed-…` would tell the next start that this release is being taken back.
  for (const path of [prev, join(folder, `failed-${version}`)])
    if (!(await rmForce(path, log))) throw new Error(`не удалось освободить ${path}`);
  await mkdir(prev, { recursive: true });

  const journal = join(folder, JOURNAL);
  const added = entries.filter((name) => !existsSync(join(app, name)));
  const names = { app, root, prev, entries, added };
  const record: Pending = {
    version,
    from,
    entries,
    added,
    root: relative(folder, root),
    at: Date.now(),
  };
  writeJson(journal, record);
  try {
    exchange(names);
    renameSync(journal, join(folder, PENDING));
  } catch (error) {
    // If undoing fails as well, the journal stays, and the next start goes on with it.
    undoExchange(names);
    rmSync(journal);
    throw error;
  }
  syncFolder(app);
  syncFolder(folder);
}
