/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { type ErasingMembers, erasing, type Forgetting } from './erasing.ts';
import { leftovers } from './leftovers.ts';
import { type PurgeMarkMembers, type PurgeMarks, purgeMarks } from './marks.ts';

function purge(c: Client): PurgeMarkMembers & ErasingMembers & { purge: PurgeMarks & Forgetting } {
  const marks = purgeMarks(c);
  const chats = erasing(c);
  return { ...marks, ...chats, purge: { ...marks.purge, ...chats.purge } };
}

export const purgeFeatures = [purge, leftovers] as const;
