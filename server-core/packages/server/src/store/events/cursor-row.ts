/** One device's position in one stream of events. Positions only move forward. */
import { MAX_DEVICE_ID } from '@tarvesk/wire';
import { num, type StoreCore, safePosition } from '../database/core.ts';

/** Clients without a device id share one slot. */
const slot = (deviceId: string | null | undefined): string => String(deviceId ?? '').slice(0, MAX_DEVICE_ID);

/** The latest of what the user's devices were warned of by then. */
export const lastWarning = (core: StoreCore, userId: string, by: number): number =>
  core._number`SELECT max(id) FROM queues WHERE kind = 'account' AND userId = ${userId} AND at <= ${by}`;

/**
 * How far a login, by the stored form of its token, has heard the warnings. It stands with the login and not with the device:
 * a thief may name himself after one, and confirm in its place.
 */
export const heardBy = (core: StoreCore, login: string): number =>
  core._number`SELECT heard FROM tokens WHERE token = ${login}`;

export const noteHeard = (core: StoreCore, login: string, position: unknown): number =>
  core._number`UPDATE tokens SET heard = max(coalesce(heard, 0), ${safePosition(position)}) WHERE token = ${login}
    RETURNING heard`;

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

/** Programs may name a new device at each start. One that comes back after all gets what is stored once more. */
const MAX_DEVICES = 256;

/**
 * To be called for each new device: a million of them would take minutes. The few with published keys keep their place, or a
 * phone that was off for days would never hear of edits and deletions.
 */
export const forgetSilent = (core: StoreCore, userId: string): void =>
  void core._run`DELETE FROM cursors WHERE userId = ${userId} AND deviceId IN (
    SELECT deviceId FROM cursors WHERE userId = ${userId} GROUP BY deviceId ORDER BY max(updatedAt) DESC
    LIMIT -1 OFFSET ${MAX_DEVICES})
    AND NOT EXISTS (
      SELECT 1 FROM devices WHERE userId = cursors.userId AND deviceId = cursors.deviceId AND revoked = 0)`;
