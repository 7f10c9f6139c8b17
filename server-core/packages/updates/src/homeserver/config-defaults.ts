/** Adds a release's new settings to the operator's file, where the operator finds them. Existing settings stay. */
import { chownSync, existsSync, readFileSync, statSync } from 'node:fs';
import { errorMessage, isFields } from '@tarvesk/basics';
import { writeFileAtomic } from '@tarvesk/platform';

const readJson = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'));

/** Writes the file with its former owner and rights, since it may hold tokens. */
function rewrite(path: string, settings: object): void {
  const { mode, uid, gid } = statSync(path);
  writeFileAtomic(path, `${JSON.stringify(settings, null, 2)}\n`, mode & 0o777);
  const written = statSync(path);
  if (written.uid === uid && written.gid === gid) return;
  try {
    chownSync(path, uid, gid);
  } catch {
    // Only root can change a file's owner. This server has written the file and can read it.
  }
}

/** Returns the names of the added settings. Never fails, since the code has the same defaults. */
export function mergeConfigDefaults(
  livePath: string | undefined,
  defaultsPath: string,
  log: (line: string) => void,
): string[] {
  if (!livePath || !existsSync(livePath) || !existsSync(defaultsPath)) return [];
  let live: unknown;
  let defaults: unknown;
  try {
    [live, defaults] = [readJson(livePath), readJson(defaultsPath)];
  } catch (error) {
    log(`конфиг/дефолты не прочитались: ${errorMessage(error)}`);
    return [];
  }
  if (!isFields(live) || !isFields(defaults)) return [];
  const missing = Object.entries(defaults).filter(
    ([key]) => !key.startsWith('_') && !Object.hasOwn(live, key),
  );
  if (missing.length === 0) return [];
  const names = missing.map(([key]) => key);
  try {
    rewrite(livePath, { ...live, ...Object.fromEntries(missing) });
  } catch {
    // The file usually belongs to root. The new settings hold all the same, since the code has the same defaults.
    log(`новые параметры действуют, в ${livePath} их писать не нужно: ${names.join(', ')}`);
    return [];
  }
  log(`в конфиг добавлены новые параметры: ${names.join(', ')}`);
  return names;
}
