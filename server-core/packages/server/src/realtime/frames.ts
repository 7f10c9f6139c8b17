/** What the server says on a client socket: the frames, and the form that waiting queue records take in them. */
import { QUEUES, type QueueKind } from '@tarvesk/wire';
import type { QueuedRecord } from '../store/index.ts';

/** The frame of a drained queue record. */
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

/** The envelope goes from the store to the socket as text, unread. */
export const messageFrame = (text: string, seq: number, at: number, repush = false): string =>
  `{"type":"message","envelope":${text},"seq":${seq},"at":${at}${repush ? ',"repush":true' : ''}}`;
