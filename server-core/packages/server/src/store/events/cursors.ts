/** How far each device has confirmed what it received, and which devices confirm at all. */
import type { QueueKind } from '@tarvesk/wire';
import type { StoreCore } from '../database/core.ts';
import { moveCursor, readCursor } from './cursor-row.ts';

type Device = string | null | undefined;

/** Programs may name a new device at each start. One that comes back after all gets what is stored once more. */
const MAX_DEVICES = 256;

export function cursorOps(core: StoreCore) {
  const getCursor = (userId: string, deviceId: Device, kind: string): number | null =>
    readCursor(core, userId, deviceId, kind);
  const setCursor = (userId: string, deviceId: Device, kind: string, position: unknown): number =>
    moveCursor(core, userId, deviceId, kind, position);
  const isAckMode = (userId: string, deviceId: Device): boolean => getCursor(userId, deviceId, 'mode') === 1;

  const forgetSilent = (userId: string): void => {
    core
      ._p(
        `DELETE FROM cursors WHERE userId = ?1 AND deviceId IN (
           SELECT deviceId FROM cursors WHERE userId = ?1 GROUP BY deviceId ORDER BY max(updatedAt) DESC
           LIMIT -1 OFFSET ${MAX_DEVICES})`,
      )
      .run(userId);
  };

  return {
    getCursor,
    setCursor,
    getAck: (userId: string, deviceId: Device): number | null => getCursor(userId, deviceId, 'ack'),
    ackDevice: (userId: string, deviceId: Device, seq: unknown): number =>
      setCursor(userId, deviceId, 'ack', seq),
    ackQueue: (userId: string, deviceId: Device, kind: QueueKind, id: unknown): number =>
      setCursor(userId, deviceId, `q:${kind}`, id),
    isAckMode,
    setAckMode(userId: string, deviceId: Device): void {
      if (isAckMode(userId, deviceId)) return;
      setCursor(userId, deviceId, 'mode', 1);
      forgetSilent(userId);
    },
  };
}
