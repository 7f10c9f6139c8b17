/**
 * Questions to the user, for example whether a login is his. He is asked once, though a question comes live, in the
 * inbox, and again until it is confirmed.
 */
import type { QueueKind } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

const ASKING: ReadonlySet<QueueKind> = new Set(['account', 'legacy', 'login']);

const newAsked = () => new Map<string, unknown>();

/** Calls `ask` once in a connection for each question. Repeats get the same result, which tells when to confirm them. */
export function askOnce(c: Client, kind: QueueKind, qid: unknown, ask: () => unknown): unknown {
  if (!ASKING.has(kind) || !qid) return ask();
  const asked = c.link.connection.own(newAsked);
  const key = `${kind} ${qid}`;
  if (!asked.has(key)) asked.set(key, ask());
  return asked.get(key);
}
