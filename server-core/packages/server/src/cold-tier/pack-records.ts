/** Which small files lie in which pack on the drive fleet. */
import { BoundedMap } from '@tarvesk/basics';
import { asText, fieldsOf } from '@tarvesk/wire';
import type { ColdChunk } from '../storage/index.ts';
import { NotedIds, type Notes, valueIn } from './notes.ts';

export interface ColdPackRecord {
  c: ColdChunk;
  ep: string;
  pin: string | null;
  bytes: number;
  /** Offset and length of each file, in the order of the pack. */
  live: Map<string, [offset: number, length: number]>;
  /** Bytes of files that are gone. */
  dead: number;
  at: number;
}

/** A retention pass takes one file after the other out of the same packs. */
const KEPT = 64;

const textOf = ({ c, ep, pin, bytes, live, dead, at }: ColdPackRecord): string =>
  JSON.stringify({ c, ep, pin, bytes, live: Object.fromEntries(live), dead, at });

function recordIn(text: string | null): ColdPackRecord | null {
  const { c, ep, pin, bytes, live, dead, at } = fieldsOf(valueIn(text));
  const { id, n } = fieldsOf(c);
  if (typeof id !== 'string' || typeof n !== 'string') return null;
  return {
    c: { id, n },
    ep: asText(ep),
    pin: typeof pin === 'string' ? pin : null,
    bytes: Number(bytes) || 0,
    live: new Map(Object.entries(fieldsOf(live)) as [string, [number, number]][]),
    dead: Number(dead) || 0,
    at: Number(at) || 0,
  };
}

export function createPackRecords(notes: Notes) {
  const ids = new NotedIds(notes, 'cold:packs');
  const recent = new BoundedMap<string, ColdPackRecord>({ max: KEPT });
  /** Not in the database yet. */
  const changed = new Map<string, ColdPackRecord>();

  function get(packId: string): ColdPackRecord | null {
    const record = changed.get(packId) ?? recent.get(packId) ?? recordIn(notes.read(`cold:pack:${packId}`));
    if (record) recent.set(packId, record);
    return record;
  }

  return {
    ids: (): string[] => [...ids],
    get size(): number {
      return ids.size;
    },
    get,

    /** Also for a record that was changed in place. */
    save(packId: string, record: ColdPackRecord): void {
      changed.set(packId, record);
      recent.set(packId, record);
      ids.add([packId]);
      notes.changed(`cold:pack:${packId}`, () => {
        changed.delete(packId);
        return textOf(record);
      });
    },

    drop(packId: string): void {
      changed.delete(packId);
      recent.delete(packId);
      ids.delete([packId]);
      notes.changed(`cold:pack:${packId}`, () => '');
    },
  };
}

export type PackRecords = ReturnType<typeof createPackRecords>;
