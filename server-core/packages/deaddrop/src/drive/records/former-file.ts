/** Reads the JSON files in which earlier releases kept the drive's records. Today they are in a database. */
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { blake3 } from '@tarvesk/crypto/blake3';
import { concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { RecordTable, type RecordTableOptions } from '@tarvesk/platform';
import { linesOf } from '../../lines.ts';

/** How long the old files stay, in case the operator goes back to an earlier release. */
const KEEP_MS = 30 * 24 * 60 * 60 * 1000;
/**
 * How much of a file's end is read to see whether the file has changed. Earlier releases append records to it, or write
 * it anew with another length.
 */
const MARKED_BYTES = 64 * 1024;

/** Opens the table `drive-x.db`, which takes over the records of an old `drive-x.json`. */
export function openRecords(options: RecordTableOptions): RecordTable {
  const files = formerFiles(options.path.replace(/db$/, 'json'));
  if (files.length === 0) return new RecordTable(options);
  // The old files change only when an update is undone and the earlier release runs for a while.
  const mark = markOf(files);
  const olderMark = Math.floor(Math.max(...files.map((file) => statSync(file).mtimeMs)) / 1000) % 2 ** 31;
  const records = recordsIn(files, options.log);
  const table = new RecordTable({ ...options, former: { mark, olderMark, records } });
  if (Date.now() - table.formerTakenAt > KEEP_MS) for (const file of files) rmSync(file, { force: true });
  return table;
}

/** A number that changes with the content of the files. Their dates won't do: a copied folder has new ones. */
function markOf(files: readonly string[]): number {
  const ends = files.map((path) => {
    const { size } = statSync(path);
    const end = Buffer.alloc(Math.min(size, MARKED_BYTES));
    const file = openSync(path, 'r');
    readSync(file, end, 0, end.length, size - end.length);
    closeSync(file);
    return concatBytes(utf8(`${basename(path)} ${size} `), end);
  });
  return Buffer.from(blake3(concatBytes(...ends))).readUInt32BE() >>> 1 || 1;
}

/** The old file and then its logs, in the order in which they were written. */
function formerFiles(path: string): string[] {
  const logs = readdirSync(dirname(path))
    .filter((name) => name.startsWith(`${basename(path)}.log-`))
    .sort((a, b) => numberOf(a) - numberOf(b))
    .map((name) => join(dirname(path), name));
  return [path, ...logs].filter((file) => existsSync(file));
}

function* recordsIn(files: readonly string[], log: (line: string) => void): Generator<[string, unknown]> {
  for (const file of files) {
    try {
      yield* file.endsWith('.json') ? wholeFile(file) : logged(file);
    } catch (error) {
      const aside = `${file}.damaged-${Date.now()}`;
      renameSync(file, aside);
      log(`[drive] файл не читается и отложен как ${aside}: ${errorMessage(error)}`);
    }
  }
}

const numberOf = (logName: string): number => Number(logName.replace(/^.*-/, ''));

/** Reads the old file: a line for each record or, from the oldest releases, all in one line. */
function* wholeFile(path: string): Generator<[string, unknown]> {
  const lines = linesOf(path);
  const head = String(lines.next().value);
  const isInLines = head.endsWith(':{');
  const { d: drives = [], c, chunks = c } = JSON.parse(isInLines ? `${head}}}` : [head, ...lines].join('\n'));
  const driveOf = (id: unknown) => drives[Number(id)] ?? id;
  for (const [id, value] of isInLines
    ? recordsOf(lines)
    : Object.entries<[number, unknown[], object]>(chunks))
    yield [id, drives.length > 0 ? withDrives(value, driveOf) : value];
}

function* recordsOf(lines: Iterable<string>): Generator<[string, [number, unknown[], object]]> {
  for (const line of lines) {
    const end = line.indexOf('":');
    if (end < 0) return;
    yield [
      JSON.parse(line.slice(0, end + 1)),
      JSON.parse(line.slice(end + 2, line.endsWith(',') ? -1 : undefined)),
    ];
  }
}

/**
 * Replaces the numbers in a record by drive ids. The old file lists each id once, and its records name the place in
 * that list.
 */
function withDrives([size, targets, gone]: [number, unknown[], object], driveOf: (id: unknown) => string) {
  return [
    size,
    targets.map(driveOf),
    Object.fromEntries(Object.entries(gone).map(([id, at]) => [driveOf(id), at])),
  ];
}

function* logged(path: string): Generator<[string, unknown]> {
  for (const line of linesOf(path)) {
    try {
      yield JSON.parse(line);
    } catch {
      // A crash has cut this line off. Nobody was told that its record is safe, so it is skipped.
    }
  }
}
