/** Sends files ahead to their readers' homeservers, and waits for files that are on their way to the own homeserver. */
import { CLIENT, type Fields, withQuery } from '@tarvesk/wire';
import { sleep } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { readingPath } from './keeping.ts';

export interface MediaPresenceMembers {
  /** Has the own homeserver copy a file to another one, ahead of its readers. */
  federateMedia(mediaId: string, toDomain: string): Promise<Fields>;
  /** How far the copy to the other homeserver is. */
  pushStatus(mediaId: string): Promise<Fields>;
  /** Whether the own homeserver has the file, and how much of it is there while it arrives. */
  mediaHead(att: AttachmentRecord): Promise<Fields>;
  /** Waits until the own homeserver has the file: from a minute to an hour, by its size. False when it hasn't come by then. */
  ensureMedia(att: AttachmentRecord | null, options?: { delayMs?: number }): Promise<boolean>;
}

/** So much arrives between two looks on a slow line between homeservers. Larger files get more looks. */
const BYTES_A_TRY = 102_400;
const MIN_TRIES = 60;
const MAX_TRIES = 3600;

const triesFor = (size: number): number =>
  Math.min(MAX_TRIES, Math.max(MIN_TRIES, Math.ceil(size / BYTES_A_TRY)));

export const mediaPresence = (c: Client): MediaPresenceMembers => ({
  federateMedia: (mediaId, toDomain) => c._post(`${CLIENT}media/federate`, { mediaId, toDomain }),
  pushStatus: (mediaId) => c._get(withQuery(`${CLIENT}media/push-status`, { mediaId })),
  mediaHead: (att) => c._get(readingPath('head', att)).catch(() => ({ present: false })),

  async ensureMedia(att, { delayMs = 1000 } = {}) {
    if (!att?.mediaId) return false;
    for (let tries = triesFor(Number(att.size) || 0); tries > 0; tries--) {
      const { present } = await c.mediaHead(att);
      if (present) return true;
      await sleep(delayMs);
    }
    return false;
  },
});
