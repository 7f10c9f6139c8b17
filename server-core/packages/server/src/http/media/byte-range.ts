/** The part of a file that a `Range` header asks for. */

export interface ByteRange {
  readonly start: number;
  /** The place of the last byte itself, and not of the one after it. */
  readonly end: number;
}

/** Reads a `Range` header. Null stands for the whole file, also if the header names several ranges or other units. */
export function byteRange(header: string | undefined, size: number): ByteRange | 'unsatisfiable' | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && start <= end ? { start, end } : 'unsatisfiable';
}
