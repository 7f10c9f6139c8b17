/** The changes since the media index was last written whole, one line each. */
import { closeSync, fstatSync, fsyncSync, ftruncateSync, openSync, writeFileSync } from 'node:fs';
import { isDiskFull, readIfPresent } from '@tarvesk/platform';

type Change<T> = [id: string, entry: T | null];

interface ChangeLog<T> {
  /** Hash of the index file that the log continues. */
  base: string;
  changes: Change<T>[];
  /** False when a line is damaged, or cut off at the end: such a log must not be continued. */
  whole: boolean;
}

/** The disk is full, and the log is as it was before. */
export class NothingAppended extends Error {
  readonly code = 'ENOSPC';
}

/** Takes back what a full disk has cut off. */
function cutBack(log: number, length: number, error: unknown): unknown {
  if (!isDiskFull(error)) return error;
  ftruncateSync(log, length);
  fsyncSync(log);
  return new NothingAppended(error.message, { cause: error });
}

/**
 * Durable when it returns, unless `isSynced` is false: then its caller sees to that. After any other failure the log may end
 * in half a line and must not be continued.
 */
export function appendChanges<T>(
  file: string,
  base: string,
  changes: readonly Change<T>[],
  { isSynced = true } = {},
): void {
  const log = openSync(file, 'a', 0o600);
  try {
    const { size } = fstatSync(log);
    const header = size === 0 ? [base] : [];
    try {
      writeFileSync(log, [...header, ...changes].map((line) => `${JSON.stringify(line)}\n`).join(''));
      if (isSynced) fsyncSync(log);
    } catch (error) {
      throw cutBack(log, size, error);
    }
  } finally {
    closeSync(log);
  }
}

/** Each line stands for itself: one that a crash has cut off, or the disk has spoiled, takes no other with it. */
export function readChanges<T>(file: string): ChangeLog<T> | undefined {
  const text = readIfPresent(file);
  if (text === undefined) return undefined;
  const [header = '', ...lines] = text.split('\n');
  const changes: Change<T>[] = [];
  let whole = /^".*"$/.test(header) && lines.pop() === '';
  for (const line of lines) {
    try {
      changes.push(JSON.parse(line) as Change<T>);
    } catch {
      whole = false;
    }
  }
  return { base: header.slice(1, -1), changes, whole };
}

export function applyChanges<T>(entries: Map<string, T>, { changes }: Pick<ChangeLog<T>, 'changes'>): void {
  for (const [id, entry] of changes) {
    if (entry) entries.set(id, entry);
    else entries.delete(id);
  }
}
