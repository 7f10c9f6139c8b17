/** Cleans the map of archived chats that the user's devices exchange. */
import { fieldsOf, numberOr } from '@tarvesk/wire';
import type { ArchiveMap } from '../types/self-object.ts';

const MAX_CHATS = 5000;

export function cleanArchive(map: unknown): ArchiveMap {
  const entries = Object.entries(fieldsOf(map))
    .slice(0, MAX_CHATS)
    .filter(([chat]) => chat && chat.length <= 300)
    .map(([chat, entry]) => {
      const { at, keep } = fieldsOf(entry);
      return [chat, { at: numberOr(at, 0), keep: Boolean(keep) }] as const;
    });
  return Object.fromEntries(entries);
}
