/** How far each device has confirmed what it received, and which devices confirm at all. */
import type { QueueKind } from '@tarvesk/wire';
import type { StoreCore } from '../database/core.ts';
import { moveCursor, noteHeard, readCursor } from './cursor-row.ts';

type Device = string | null | undefined;

/**
 * A device that was restored from a copy gets events again from this long before its last message: it may not have
 * confirmed the last ones when the copy was made.
 */
const UNCONFIRMED_MS = 3_600_000;

export function cursorOps(core: StoreCore) {
  const getCursor = (userId: string, deviceId: Device, kind: string): number | null =>
    readCursor(core, userId, deviceId, kind);
  const isAckMode = (userId: string, deviceId: Device): boolean => getCursor(userId, deviceId, 'mode') === 1;

  return {
    getCursor,
    getAck: (userId: string, deviceId: Device): number | null => getCursor(userId, deviceId, 'ack'),
    ackDevice: (userId: string, deviceId: Device, seq: unknown): number =>
      moveCursor(core, userId, deviceId, 'ack', seq),
    /** The id of the newest event of all users. */
    lastQueued: (): number => core._number`SELECT seq FROM sqlite_sequence WHERE name = 'queues'`,
    /** `login` is the token hash of the login that confirms. */
    ackQueue: (userId: string, deviceId: Device, kind: QueueKind, id: unknown, login?: string): number =>
      kind === 'account' && login
        ? noteHeard(core, login, id)
        : moveCursor(core, userId, deviceId, `q:${kind}`, id),
    /**
     * Gives edits and deletions once more to a device that was restored from a copy. `since` is the number of the last
     * message on that device.
     */
    takeBackQueues(userId: string, deviceId: Device, since: number): void {
      const heldSince = core._number`SELECT at FROM history WHERE userId = ${userId} AND seq <= ${since}
        ORDER BY seq DESC LIMIT 1`;
      core._run`UPDATE cursors SET pos = min(pos, (
          SELECT coalesce(max(id), 0) FROM queues
          WHERE kind = substr(cursors.kind, 3) AND userId = cursors.userId AND at < ${heldSince - UNCONFIRMED_MS}))
        WHERE userId = ${userId} AND deviceId = ${String(deviceId ?? '')} AND kind >= 'q:' AND kind < 'q;'`;
    },
    isAckMode,
    setAckMode(userId: string, deviceId: Device): void {
      if (!isAckMode(userId, deviceId)) moveCursor(core, userId, deviceId, 'mode', 1);
    },
  };
}
