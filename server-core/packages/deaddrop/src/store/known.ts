/**
 * What the store knew when it ended, in one file: the next start reads it in a second, where hundreds of thousands of small
 * files take minutes. It counts only while nothing has come to their folders or left them since.
 */
import { closeSync, existsSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { linesOf } from '../lines.ts';
import { ownerOf } from './holdings.ts';
import type { AckRecord, HeldBlob } from './types.ts';

export interface StoredFiles {
  meta: [msgId: string, meta: HeldBlob][];
  acks: [msgId: string, ack: AckRecord][];
}

export type Known = { readonly [Kind in keyof StoredFiles]: Iterable<StoredFiles[Kind][number]> };

const RECORDS_A_WRITE = 1000;

function* lines({ meta, acks }: Known): Generator<string> {
  // A sender's address is never written down: numbers tell his packets and his network's from those of others.
  const numbers = new Map<string, string>();
  function numberOf(name: string): string {
    const number = numbers.get(name) ?? `#${numbers.size}`;
    numbers.set(name, number);
    return number;
  }
  for (const [msgId, { mailbox, epoch, expiry, size, at, from }] of meta) {
    const sender = ownerOf(from ?? '')
      .map(numberOf)
      .join(' ');
    yield JSON.stringify(['meta', msgId, { mailbox, epoch, expiry, size, at, from: sender }]);
  }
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
    // A power cut may leave any part of the file: then its end is missing.
    writeFileSync(file, [...some, state].join('\n'));
  } finally {
    closeSync(file);
  }
}

/** `state` tells the folders' present content from any other. */
export function saveKnown(path: string, state: string, known: Known): void {
  const temporary = `${path}.tmp`;
  try {
    write(temporary, state, known);
    renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** Null when there is none, or when it is not about the folders as they are. */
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
    // The files themselves tell everything.
  }
  rmSync(path, { force: true });
  return null;
}
