/** Writing the media index whole: at once, or in short steps beside everything else. */
import { createHash } from 'node:crypto';
import { fsyncSync, writeSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { MIB } from '@tarvesk/basics';
import { runPaced } from '@tarvesk/platform';

const ENTRIES_A_STEP = 100;

const lineOf = ([id, entry]: readonly [string, unknown]): string =>
  `${JSON.stringify(id)}:${JSON.stringify(entry)}`;

/** No single text can hold the entries of a million files, so these are read and written in parts. */
export function toBytes(entries: Iterable<readonly [string, unknown]>): Buffer {
  const parts = [...entries].map((entry, n) => Buffer.from((n === 0 ? '{' : ',') + lineOf(entry)));
  return Buffer.concat([...parts, Buffer.from(parts.length === 0 ? '{}' : '}')]);
}

const PART_BYTES = 4 * MIB;
/** So each entry begins, and nothing else: quotes inside of texts are escaped. */
const ENTRY = '":{"path":';

/** The list as one JSON text after the other. */
export function* partsOf(list: Buffer): Generator<string> {
  for (let start = 0; start < list.length; ) {
    const entry = list.indexOf(ENTRY, start + PART_BYTES);
    const end = entry < 0 ? list.length : list.lastIndexOf(',"', entry);
    yield `${start === 0 ? '' : '{'}${list.toString('utf8', start, end)}${entry < 0 ? '' : '}'}`;
    start = end + 1;
  }
}

interface PacedWrite {
  /** The map may change while it is written. */
  readonly entries: ReadonlyMap<string, unknown>;
  readonly file: string;
  readonly isStopped: () => boolean;
  /** What has changed since the beginning, asked for once at the end: a later value of an id replaces the one before. */
  readonly changes: () => Iterable<readonly [string, unknown]>;
  /** Called in the same turn in which the file is complete and safe on disk, with its hash. */
  readonly done: (hash: string) => void;
}

export async function writePaced({ entries, file, isStopped, changes, done }: PacedWrite): Promise<void> {
  const target = await open(file, 'wx', 0o600);
  const sum = createHash('sha256');
  let separator = '{';
  const write = (text: string): void => {
    sum.update(text);
    for (let rest = Buffer.from(text); rest.length > 0; ) rest = rest.subarray(writeSync(target.fd, rest));
  };

  function writeLines(lines: readonly string[]): void {
    if (lines.length === 0) return;
    write(separator + lines.join());
    separator = ',';
  }

  function* steps(): Generator<number> {
    let lines: string[] = [];
    for (const entry of entries) {
      if (lines.push(lineOf(entry)) < ENTRIES_A_STEP) continue;
      writeLines(lines);
      lines = [];
      yield ENTRIES_A_STEP;
    }
    writeLines(lines);
  }

  try {
    await runPaced(steps(), undefined, isStopped);
    await target.sync();
    if (isStopped()) return;
    writeLines([...changes()].map(lineOf));
    write(separator === '{' ? '{}' : '}');
    fsyncSync(target.fd);
    done(sum.digest('hex'));
  } finally {
    await target.close();
  }
}
