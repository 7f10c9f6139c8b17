/** Reads the list of files as earlier releases wrote it: one JSON text, and a log of the changes since. */
import { MIB } from '@tarvesk/basics';
import { readBytesIfPresent, readIfPresent } from '@tarvesk/platform';
import { hashOf } from '../storage/foreign.ts';
import type { MediaIndexEntry } from '../storage/index.ts';

export const JSON_FILE = 'tarvesk-media-index.json';

export type Listed = readonly [id: string, entry: MediaIndexEntry];

const PART_BYTES = 4 * MIB;
/** The beginning of each entry in the text. It occurs nowhere else, since quotes inside of texts are escaped. */
const ENTRY = '":{"path":';

/** Reads the list in parts. The entries of a million files don't fit into one text. */
function* entriesIn(list: Buffer): Generator<[string, MediaIndexEntry | null]> {
  for (let start = 0; start < list.length; ) {
    const entry = list.indexOf(ENTRY, start + PART_BYTES);
    const end = entry < 0 ? list.length : list.lastIndexOf(',"', entry);
    const part = `${start === 0 ? '' : '{'}${list.toString('utf8', start, end)}${entry < 0 ? '' : '}'}`;
    yield* Object.entries<MediaIndexEntry | null>(JSON.parse(part));
    start = end + 1;
  }
}

type Changes = Map<string, MediaIndexEntry | null>;

/**
 * Reads the whole list. An entry that changed while the list was written stands at its end once more, or as null if it
 * was deleted.
 */
function readWhole(file: string, changed: Changes): Buffer | undefined {
  const list = readBytesIfPresent(file);
  const seen = new Set<string>();
  try {
    for (const [id, entry] of list ? entriesIn(list) : []) {
      if (!entry || seen.has(id)) changed.set(id, entry);
      seen.add(id);
    }
    return list?.length ? list : undefined;
  } catch {
    changed.clear();
    return undefined;
  }
}

/**
 * Reads the list and the log of later changes. If the list is damaged or missing, the one before it is read with both
 * logs.
 */
export function* readJsonList(file: string): Generator<Listed> {
  const changed: Changes = new Map();
  function note(log: string, base?: Buffer): void {
    const [header, ...lines] = readIfPresent(log)?.split('\n') ?? [];
    // After some crashes the log belongs to an older list, and is ignored.
    if (base && header !== `"${hashOf(base)}"`) return;
    for (const line of lines) {
      try {
        const [id, entry] = JSON.parse(line);
        if (entry === null || typeof entry.path === 'string') changed.set(id, entry);
      } catch {
        // A crash has cut this line off. It is skipped, and the others count.
      }
    }
  }
  let list = readWhole(file, changed);
  if (list) note(`${file}.log`, list);
  else {
    list = readWhole(`${file}.previous`, changed);
    if (list) note(`${file}.log.previous`, list);
    note(`${file}.log`);
  }
  for (const [id, entry] of list ? entriesIn(list) : []) if (entry && !changed.has(id)) yield [id, entry];
  for (const [id, entry] of changed) if (entry) yield [id, entry];
}
