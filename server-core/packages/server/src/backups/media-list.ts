/** The list of media files from a backup. It leads to the files on the drive; those that were only on a lost disk are gone. */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { writeFileAtomic } from '@tarvesk/platform';
import { INDEX_FILE, type MediaIndexEntry } from '../storage/index.ts';

const COPY = /^media-index-(\d+)\.json$/;

/** Whether a folder has a list, or what one can be made from again. */
const hasList = (folder: string): boolean =>
  ['', '.previous', '.log'].some((end) => existsSync(join(folder, INDEX_FILE + end)));

/** `copy` may be missing: then nothing was stored yet. */
export function restoreList(copy: string, folder: string, log: (line: string) => void): void {
  const target = join(folder, INDEX_FILE);
  if (hasList(folder)) {
    log(`${target}: цел, остаётся как есть`);
    return;
  }
  const text = existsSync(copy) ? readFileSync(copy, 'utf8') : '';
  const entries = Object.entries(JSON.parse(text || '{}') as Record<string, MediaIndexEntry>);
  const kept = entries.flatMap(([id, entry]): [string, MediaIndexEntry][] => {
    const path = [folder, entry.path].find((place) => existsSync(join(place, `${id}.blob`)));
    if (path) return [[id, { ...entry, path }]];
    return entry.cold ? [[id, { ...entry, path: folder, local: false }]] : [];
  });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileAtomic(target, JSON.stringify(Object.fromEntries(kept)));
  log(`файлов: ${kept.length}, потеряно: ${entries.length - kept.length}`);
}

/** A server whose disk with files was lost would forget what it has on the drive as well. */
export function bringBackList(backups: string, folder: string, log: (line: string) => void): void {
  if (hasList(folder) || !existsSync(backups)) return;
  const times = readdirSync(backups).flatMap((name) => Number(COPY.exec(name)?.[1]) || []);
  if (times.length === 0) return;
  log(`⚠ в ${folder} нет списка файлов: он взят из снимка`);
  try {
    restoreList(join(backups, `media-index-${Math.max(...times)}.json`), folder, log);
  } catch (error) {
    log(`список не взят: ${errorMessage(error)}`);
  }
}
