/** Keeps the known nodes in a file, so that the next start finds them sooner. With a damaged file the list is empty. */
import { join } from 'node:path';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { isFields, listOf, parseJson } from '@tarvesk/wire';
import type { DropNode } from './nodes.ts';

export interface CacheFile {
  read(): DropNode[];
  write(nodes: readonly DropNode[]): void;
}

function toNode(value: unknown): DropNode[] {
  if (!isFields(value)) return [];
  const { relayId, endpoint, group, bridge } = value;
  if (typeof relayId !== 'string' || typeof endpoint !== 'string' || !relayId || !endpoint) return [];
  return [
    { relayId, endpoint, group: typeof group === 'string' ? group : '', ...(bridge === true && { bridge }) },
  ];
}

export function nodeCache(path: string): CacheFile {
  let written = '';
  return {
    read() {
      try {
        written = readIfPresent(path) ?? '';
        return listOf(parseJson(written)).flatMap(toNode);
      } catch {
        return [];
      }
    },
    write(nodes) {
      const text = JSON.stringify(nodes);
      if (text === written) return;
      try {
        writeFileAtomic(path, text);
        written = text;
      } catch {
        // The file can't be written. The nodes stay known until the process ends, and are found again after the next
        // start.
      }
    },
  };
}

export const knownNodesIn = (folder: string): CacheFile => nodeCache(join(folder, 'deaddrop-peers.json'));
