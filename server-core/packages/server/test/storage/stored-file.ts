/** Where the storage keeps a file on this disk, and what is in it. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { StorageManager } from '../../src/storage/index.ts';

export function pathOf({ index }: StorageManager, id: string): string | null {
  const entry = index.get(id);
  return entry && entry.local !== false ? join(entry.path, `${id}.blob`) : null;
}

export function storedBytes(storage: StorageManager, id: string): Buffer | undefined {
  const path = pathOf(storage, id);
  return path && existsSync(path) ? readFileSync(path) : undefined;
}
