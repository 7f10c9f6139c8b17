/** How far one device has confirmed one kind of event. The position only moves forward. */
import { MAX_DEVICE_ID } from '@tarvesk/wire';
import { num, type StoreCore, safePosition } from '../database/core.ts';

/** Clients without a device id share one position. */
const slot = (deviceId: string | null | undefined): string => String(deviceId ?? '').slice(0, MAX_DEVICE_ID);

/** The id of the newest warning that the account had at the time `by`. */
export const lastWarning = (core: StoreCore, userId: string, by: number): number =>
  core._number`SELECT max(id) FROM queues WHERE kind = 'account' AND userId = ${userId} AND at <= ${by}`;

/**
 * How far a login has confirmed the account's warnings. `login` is the hash of its token. The device id doesn't count
 * here: a thief could sign in under the name of the user's device, and confirm warnings in its place.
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

/** Moves the position forward and returns the present one. A lower one changes nothing. */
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
