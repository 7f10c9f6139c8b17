/** One device's position in one stream of events. Positions only move forward. */
import { num, type StoreCore, safePosition } from '../database/core.ts';

/** As long as the id of a published device may be. */
const MAX_DEVICE_ID = 128;

/** Clients without a device id share one slot. */
const slot = (deviceId: string | null | undefined): string => String(deviceId ?? '').slice(0, MAX_DEVICE_ID);

/**
 * Who reads this queue: a device, but what warns of a thief each login for itself. He may name himself after a device and
 * confirm in its place.
 */
export const readerOf = (
  kind: string,
  deviceId: string | null | undefined,
  login: string | undefined,
): string | null | undefined => (kind === 'account' && login) || deviceId;

/** The latest of what the user's devices were warned of. */
export const lastWarning = (core: StoreCore, userId: string): number =>
  core._number`SELECT max(id) FROM queues WHERE kind = 'account' AND userId = ${userId}`;

export function readCursor(
  core: StoreCore,
  userId: string,
  deviceId: string | null | undefined,
  kind: string,
): number | null {
  const row = core._get`SELECT min(pos, ${Number.MAX_SAFE_INTEGER}) AS pos FROM cursors
    WHERE userId = ${userId} AND deviceId = ${slot(deviceId)} AND kind = ${kind}`;
  return row ? num(row.pos) : null;
}

/** Gives the position that now stands, which is the old one when that was ahead. */
export function moveCursor(
  core: StoreCore,
  userId: string,
  deviceId: string | null | undefined,
  kind: string,
  position: unknown,
): number {
  return core._number`INSERT INTO cursors (userId, deviceId, kind, pos, updatedAt)
    VALUES (${userId}, ${slot(deviceId)}, ${kind}, ${safePosition(position)}, ${core.now()})
    ON CONFLICT (userId, deviceId, kind) DO UPDATE SET pos = max(pos, excluded.pos), updatedAt = excluded.updatedAt
    RETURNING min(pos, ${Number.MAX_SAFE_INTEGER})`;
}
