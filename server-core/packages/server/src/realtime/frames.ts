/** The form of what the homeserver sends on a live connection. */
import { QUEUES, type QueueKind } from '@tarvesk/wire';
import type { QueuedRecord } from '../store/index.ts';

/** The frame for an event that has waited for a device. */
export function queueFrame(kind: QueueKind, record: QueuedRecord): object {
  const { _qid: qid, ...event } = record;
  // The login queue holds whole frames.
  if (kind === 'login') return { ...event, qid };
  return { ...(kind === 'invite' ? { room: event } : event), type: QUEUES[kind].frames[0], qid };
}

/** Writes a queue record by `push`, and gives its id. Null when the disk refuses: connected devices are still told. */
export function queuedAs(push: () => number): number | null {
  try {
    return push();
  } catch {
    return null;
  }
}

/** Makes the frame of a message. `text` is the envelope as the database has it, and isn't parsed. */
export const messageFrame = (text: string, seq: number, at: number, repush = false): string =>
  `{"type":"message","envelope":${text},"seq":${seq},"at":${at}${repush ? ',"repush":true' : ''}}`;
