/** How far each device has confirmed what it received, and which devices confirm at all. */
import type { QueueKind } from '@tarvesk/wire';
import type { StoreCore } from '../database/core.ts';
import { moveCursor, readCursor } from './cursor-row.ts';

type Device = string | null | undefined;

export function cursorOps(core: StoreCore) {
  const getCursor = (userId: string, deviceId: Device, kind: string): number | null =>
    readCursor(core, userId, deviceId, kind);
  const setCursor = (userId: string, deviceId: Device, kind: string, position: unknown): number =>
    moveCursor(core, userId, deviceId, kind, position);
  const isAckMode = (userId: string, deviceId: Device): boolean => getCursor(userId, deviceId, 'mode') === 1;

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
      if (!isAckMode(userId, deviceId)) setCursor(userId, deviceId, 'mode', 1);
    },
  };
}
