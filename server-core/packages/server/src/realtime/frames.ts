/** The form of what the homeserver sends on a live connection. */
import { QUEUES, type QueueKind } from '@tarvesk/wire';
import type { QueuedRecord } from '../store/index.ts';

/** The frame for an event that has waited for a device. */
export function queueFrame(kind: QueueKind, record: QueuedRecord): object {
  const { _qid: qid, ...event } = record;
  // These records are stored as frames.
  if (kind === 'login') return { ...event, qid };
  return { ...(kind === 'invite' ? { room: event } : event), type: QUEUES[kind].frames[0], qid };
}

/** The queue id that `push` gives. Null when the disk refuses the record: connected devices get their frame all the same. */
export function queuedAs(push: () => number): number | null {
  try {
    return push();
  } catch {
    return null;
  }
}

/** The envelope is a text from the database, and is passed on without being parsed. */
export const messageFrame = (text: string, seq: number, at: number, repush = false): string =>
  `{"type":"message","envelope":${text},"seq":${seq},"at":${at}${repush ? ',"repush":true' : ''}}`;
