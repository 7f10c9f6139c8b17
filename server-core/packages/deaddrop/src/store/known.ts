/**
 * An index of all packets, which a node writes when it ends. The next start reads it in a second; hundreds of thousands
 * of small files would take minutes. The index counts only if no file has been added or removed since.
 */
import { closeSync, existsSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { linesOf } from '../lines.ts';
import type { AckRecord, BlobMeta } from './types.ts';

export interface StoredFiles {
  meta: [msgId: string, meta: BlobMeta][];
  acks: [msgId: string, ack: AckRecord][];
}

export type Known = { readonly [Kind in keyof StoredFiles]: Iterable<StoredFiles[Kind][number]> };

const RECORDS_A_WRITE = 1000;

function* lines({ meta, acks }: Known): Generator<string> {
  for (const [msgId, blob] of meta) yield JSON.stringify(['meta', msgId, blob]);
  for (const [msgId, ack] of acks) yield JSON.stringify(['acks', msgId, ack]);
}

function write(path: string, state: string, known: Known): void {
  const file = openSync(path, 'w', 0o600);
  try {
    writeFileSync(file, `${state}\n`);
    let some: string[] = [];
    for (const line of lines(known)) {
      if (some.push(line) < RECORDS_A_WRITE) continue;
      writeFileSync(file, `${some.join('\n')}\n`);
      some = [];
    }
    // The last line repeats the first one. If a power cut has cut the file off, that line is missing, and the index
    // doesn't count.
    writeFileSync(file, [...some, state].join('\n'));
  } finally {
    closeSync(file);
  }
}

/** `state` is a text that changes whenever a packet's file is added or removed. */
export function saveKnown(path: string, state: string, known: Known): void {
  const temporary = `${path}.tmp`;
  try {
    write(temporary, state, known);
    renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** Reads the index. Null when there is none, or when files have been added or removed since. */
export function readKnown(path: string, state: string): StoredFiles | null {
  if (!existsSync(path)) return null;
  const known: StoredFiles = { meta: [], acks: [] };
  try {
    const all = linesOf(path);
    if (all.next().value !== state) return null;
    for (const line of all) {
      if (line === state) return known;
      const [kind, msgId, record] = JSON.parse(line);
      known[kind as keyof StoredFiles].push([msgId, record]);
    }
  } catch {
    // The index is damaged. The packets' own files have everything.
  }
  rmSync(path, { force: true });
  return null;
}
