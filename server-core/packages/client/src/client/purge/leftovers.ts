/** Deletes what the homeserver has left of an erased chat. It can't read to which chat old copies for own devices belong. */
import { type Fields, fieldsOf, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import { pause } from '../../util/timers.ts';
import { storedRows } from '../chats/history.ts';
import { blobIds } from '../media/record.ts';
import { DELETE_CHAT_PATH } from '../net/paths.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow } from '../types/envelope.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { isBefore } from './marks.ts';

const FLUSH_AT = 500;
const PAUSE_MS = 60;

interface ScanOptions {
  readonly pageLimit?: number;
  readonly maxPages?: number;
  /** Deletes the rows from before this time, ms, in place of those from before the erasure. */
  readonly olderThan?: number;
}

export interface LeftoverMembers {
  scanPurgeLeftovers(
    peer: string,
    options?: ScanOptions,
  ): Promise<{ removed: number; pages: number } | { skipped: true }>;
}

interface Leftovers {
  seqs: number[];
  mediaIds: string[];
  chunks: string[];
}

const nothing = (): Leftovers => ({ seqs: [], mediaIds: [], chunks: [] });

function filesOf(inner: AttachmentRecord): Pick<Leftovers, 'mediaIds' | 'chunks'> {
  const { chunks } = fieldsOf(inner.drive);
  const ids = (values: unknown[]): string[] => values.map(nonEmpty).filter((id) => id !== null);
  return { mediaIds: ids(blobIds(inner)), chunks: ids(listOf(chunks).map((chunk) => fieldsOf(chunk).id)) };
}

export function leftovers(c: Client): LeftoverMembers {
  const running = new Set<string>();

  /** The content of a copy for own devices that belongs to the chat; null for any other row. */
  function ownCopy({ envelope }: FeedRow, peer: string): Fields | null {
    const { selfsync, from, sp } = envelope;
    if (!selfsync || from !== c.userId || (sp && sp !== peer)) return null;
    const copy = c.sync.open(selfsync);
    return copy && !copy.roomId && (copy.to || copy.peer) === peer ? copy : null;
  }

  function collect(rows: readonly FeedRow[], peer: string, found: Leftovers): void {
    for (const row of rows) {
      const { envelope, seq } = row;
      // Rows with keys stay: the keys also open messages in groups, and those from after the erasure.
      if (envelope.roomId || envelope.kind === 'ek-share') continue;
      if (envelope.from === peer && envelope.to === c.userId) {
        found.seqs.push(seq);
        continue;
      }
      const copy = ownCopy(row, peer);
      if (!copy) continue;
      found.seqs.push(seq);
      const { inner } = copy;
      if (!isFields(inner) || inner.t !== 'att') continue;
      const { mediaIds, chunks } = filesOf(inner as unknown as AttachmentRecord);
      found.mediaIds.push(...mediaIds);
      found.chunks.push(...chunks);
    }
  }

  /** Deletes the found rows and files. Returns how many rows went; the next scan finds again what has failed. */
  async function remove(peer: string, { seqs, mediaIds, chunks }: Leftovers): Promise<number> {
    let removed = 0;
    if (seqs.length + mediaIds.length > 0) {
      const body = { peer, msgIds: [], seqs, mediaIds, more: true };
      const reply = await c._post(DELETE_CHAT_PATH, body).catch(() => null);
      removed = numberOr(reply?.removed, 0);
    }
    await c.driveForget(chunks);
    return removed;
  }

  async function scan(peer: string, { pageLimit = 200, maxPages = 5000, olderThan = 0 }: ScanOptions) {
    // Only rows from before the erasure are deleted, since the chat may have gone on.
    const mark = olderThan ? undefined : c.purged.get(peer);
    const isOld = ({ seq, at }: FeedRow): boolean =>
      olderThan ? (at ?? 0) < olderThan : !mark || isBefore(mark, seq, at ?? 0);

    let before = mark?.seq ? mark.seq + 1 : 0;
    let [removed, pages] = [0, 0];
    let found = nothing();
    while (pages < maxPages) {
      const rows = await storedRows(c, before, { limit: pageLimit, peer }).catch(() => []);
      if (rows.length === 0) break;
      pages++;
      collect(rows.filter(isOld), peer, found);
      if (Math.max(found.seqs.length, found.mediaIds.length) >= FLUSH_AT) {
        removed += await remove(peer, found);
        found = nothing();
      }
      const positions = rows.map(({ seq }) => seq).filter((seq) => seq > 0);
      before = positions.length > 0 ? Math.min(...positions) : 0;
      if (before <= 1) break;
      await pause(PAUSE_MS);
    }
    return { removed: removed + (await remove(peer, found)), pages };
  }

  return {
    async scanPurgeLeftovers(peer, options = {}) {
      if (!peer || running.has(peer)) return { skipped: true };
      running.add(peer);
      try {
        return await scan(peer, options);
      } finally {
        running.delete(peer);
      }
    },
  };
}
