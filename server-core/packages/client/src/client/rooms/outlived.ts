/**
 * Finds copies of texts that their room has deleted, by age or with their section. The user's homeserver keeps such
 * copies for his other devices, and can't tell which text is in them.
 */
import { BoundedMap, MINUTE_MS, within } from '@tarvesk/basics';
import { fieldsOf, listOf } from '@tarvesk/wire';
import { retentionMs } from '../../retention-keys.ts';
import { shownId } from '../delivery/waiting.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { keyHoldersOf, type RoomView } from './room-view.ts';

const MAX_ROOMS = 1000;
const KNOWN_MS = 10 * MINUTE_MS;
/** The history is shown after this time, even if a room's homeserver has not answered. */
const PATIENCE_MS = 3000;

type IsOutlived = (event: ClientEvent) => boolean;

export interface OutlivedCopies {
  /** Asks for the rooms that the rows come from. Gives a test that tells whether a room has deleted a text. */
  outlivedIn(rows: readonly FeedRow[]): Promise<IsOutlived>;
}

function judge(room: RoomView, now: number): IsOutlived {
  const keptMs = retentionMs(room.retention);
  const kept = new Set(listOf(room.keep).map((entry) => fieldsOf(entry).msgId));
  const sections = new Set(room.sections?.map(({ id }) => id));
  return (event) => {
    const at = event.at ?? now;
    if (at < now - keptMs && !kept.has(shownId(event))) return true;
    const { sec } = fieldsOf('inner' in event && event.inner);
    return Boolean(sec) && at < now && !sections.has(String(sec));
  };
}

export function outlivedCopies(c: Client): OutlivedCopies {
  const known = new BoundedMap<string, Promise<IsOutlived | null>>({ max: MAX_ROOMS, ttlMs: KNOWN_MS });

  async function read(roomId: string): Promise<IsOutlived | null> {
    const room = await c.getRoom(roomId).catch(() => null);
    // Only people in the room are shown its auto-delete period and sections. For others, nothing counts as deleted.
    return room && keyHoldersOf(room).includes(c.userId) ? judge(room, c.nowMs()) : null;
  }

  function ask(roomId: string): Promise<IsOutlived | null> {
    const rule = known.get(roomId);
    if (rule) return rule;
    const asked = read(roomId);
    known.set(roomId, asked);
    return asked;
  }

  return {
    async outlivedIn(rows) {
      const roomIds = [...new Set(rows.flatMap(({ envelope }) => envelope.roomId || []))];
      const asked = roomIds.map(async (id) => [id, await within(PATIENCE_MS, ask(id))] as const);
      const rules = new Map(await Promise.all(asked));
      return (event) => rules.get(event.roomId ?? '')?.(event) ?? false;
    },
  };
}
