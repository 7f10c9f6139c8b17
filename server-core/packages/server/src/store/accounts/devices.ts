/** The devices of users. Signing out a device ends its logins. */

import type { Row } from '@tarvesk/platform';
import type { DeviceInfo } from '@tarvesk/wire';
import { reading } from '../database/columns.ts';
import { jsonOrNull, num, orNull, readJson, type StoreCore, text, toJson } from '../database/core.ts';
import { tokHash } from './token-hash.ts';

/** What other users may see of a device: enough to encrypt for it. Times would tell them when its user is active. */
const KEYS = {
  deviceId: String,
  /** The device's published key bundle, as its client made it. */
  bundle: jsonOrNull,
};
const toKeys = reading(KEYS);
const toOwn = reading({ ...KEYS, name: text, addedAt: num, updatedAt: num });

export interface DeviceRecord extends ReturnType<typeof toOwn> {
  revoked: false;
  info?: DeviceInfo;
}

const MAX_ACTIVE_DEVICES = 10;

function toRecord(row: Row): DeviceRecord {
  const info = readJson<DeviceInfo | null>(row.info, null);
  return { ...toOwn(row), revoked: false, ...(info && { info }) };
}

export const deviceOps = (core: StoreCore) => {
  /**
   * Deletes the devices that were published longest ago when a user has too many. Clients publish their device at each
   * connection, so these are out of use.
   */
  function evictBeyondLimit(userId: string, published: string): void {
    const active = core._all`SELECT deviceId FROM devices WHERE userId = ${userId} AND revoked = 0
      ORDER BY updatedAt, addedAt`;
    for (const { deviceId } of active.slice(0, Math.max(0, active.length - MAX_ACTIVE_DEVICES))) {
      if (deviceId === published) continue;
      core._run`DELETE FROM devices WHERE userId = ${userId} AND deviceId = ${orNull(deviceId)}`;
    }
  }

  return {
    /** Publishes a device. One that was signed out becomes active again. What `meta` leaves out stays unchanged. */
    putDevice(
      userId: string,
      deviceId: string,
      bundle: unknown,
      meta: { name?: string | null; info?: DeviceInfo | null } = {},
    ): void {
      const now = core.now();
      core._tx(() => {
        // A device that signed itself out has come back with a new token. The last one, kept until now, goes.
        core._run`DELETE FROM tokens WHERE userId = ${userId} AND deviceId IN (
          SELECT deviceId FROM devices WHERE userId = ${userId} AND deviceId = ${deviceId} AND revoked = 1)`;
        core._run`INSERT INTO devices (userId, deviceId, bundle, name, addedAt, updatedAt, revoked, info)
          VALUES (${userId}, ${deviceId}, ${toJson(bundle)}, ${meta.name || ''}, ${now}, ${now}, 0,
            ${toJson(meta.info)})
          ON CONFLICT (userId, deviceId) DO UPDATE SET
            bundle = excluded.bundle,
            name = coalesce(nullif(excluded.name, ''), name, ''),
            addedAt = coalesce(addedAt, excluded.addedAt),
            updatedAt = excluded.updatedAt,
            revoked = 0,
            info = coalesce(excluded.info, info)`;
        evictBeyondLimit(userId, deviceId);
      });
    },

    /** The user's devices, with all that the user may know of them. */
    getDevices: (userId: string): DeviceRecord[] =>
      core._all`SELECT ${toOwn.names}, info FROM devices
        WHERE userId = ${userId} AND revoked = 0`.map(toRecord),

    /** The user's devices with their keys alone, as others may see them. */
    deviceKeysOf: (userId: string) =>
      core._all`SELECT ${toKeys.names} FROM devices WHERE userId = ${userId} AND revoked = 0`.map(toKeys),

    deviceIdsOf: (userId: string): string[] =>
      core._texts`SELECT deviceId FROM devices WHERE userId = ${userId} AND revoked = 0`,

    /**
     * Signs out a device and ends its logins. False when it was signed out before. A device that signs itself out gives
     * its `token`: nobody can sign in with that any more, but it proves later that the same device comes back.
     */
    revokeDevice: (userId: string, deviceId: string, token = ''): boolean =>
      core._tx(() => {
        const revoked = core._run`UPDATE devices SET revoked = 1, updatedAt = ${core.now()}, bundle = NULL
          WHERE userId = ${userId} AND deviceId = ${deviceId} AND revoked = 0`;
        core._run`DELETE FROM tokens WHERE userId = ${userId} AND deviceId = ${deviceId}
          AND token <> ${revoked > 0 ? tokHash(token) : ''}`;
        return revoked > 0;
      }),
  };
};
