/** The verified devices of any user, the own devices as the homeserver shows them, and the account's bundle. */
import { AppError, within } from '@tarvesk/basics';
import { fingerprintOf, hasSignedIdentity } from '@tarvesk/crypto';
import {
  CLIENT,
  type Fields,
  isFields,
  listOf,
  mayPassLater,
  nonEmpty,
  numberOr,
  textOr,
} from '@tarvesk/wire';
import { isRecent } from '../../util/throttle.ts';
import { registryPath } from '../net/paths.ts';
import { codeOf, RequestError, statusOf } from '../net/request-error.ts';
import { readDevices } from '../outside.ts';
import type { Client } from '../types/client.ts';
import { KEY_CHANGED } from './contacts/index.ts';
import { noteRevoked } from './manifest.ts';
import { genuineDevices, servedBundle } from './registry.ts';
import type { DevicesMembers } from './types.ts';

/** How long a sign-out waits for the key backup: the user may be about to close the app. */
const BACKUP_MS = 2000;

/** For a text to a room the device lists of all members are needed. One that is younger than this isn't read again. */
export const DEVICES_MAX_AGE_MS = 60_000;

export function deviceLists(c: Client) {
  /**
   * "silent": the user's homeserver doesn't answer. The own homeserver then sends an empty device list and no signed
   * one, or its answer takes too long.
   */
  async function ask(userId: string): Promise<Fields | 'silent' | 'offline'> {
    try {
      const reply = await c._get(registryPath(userId));
      const isAnswer = listOf(reply.devices).length > 0 || reply.manifest !== undefined;
      return isAnswer ? reply : 'silent';
    } catch (error) {
      // The homeserver has no registry, or no such user.
      if (!c.net.mayPassLater(error)) return {};
      return codeOf(error) === 'offline' ? 'offline' : 'silent';
    }
  }

  /**
   * Signs this device out. The host app gets no event for it: it would believe that another device did this, and keep
   * the user's data for the next login.
   */
  async function signOut(end: () => Promise<Fields>): Promise<Fields> {
    c.net.isAuthLost = true;
    // This device's last keys go into the backup. After the sign-out the user's other devices give them to contacts who
    // ask.
    await within(
      BACKUP_MS,
      c.epoch.storeBackup().catch(() => 0),
    );
    try {
      await end();
    } catch (error) {
      // A 401 says that the login had ended before.
      if (statusOf(error) !== 401) {
        c.net.isAuthLost = false;
        throw error;
      }
    }
    c.disconnectRealtime();
    return { ok: true };
  }

  return {
    async deviceList(userId, { maxAgeMs = 5000 } = {}) {
      const cached = c.devices.learnt(userId).devices;
      if (cached && isRecent(cached.at, maxAgeMs)) return cached.devs;

      const reply = await ask(userId);
      if (typeof reply === 'string') {
        // A homeserver that is down is asked again after a while, and not with each text.
        const at = reply === 'silent' ? Date.now() : 0;
        if (cached && !cached.isUnknown) cached.at = Date.now();
        else c.devices.learnt(userId).devices = { devs: [], at, isUnknown: true };
        return cached?.devs ?? [];
      }
      const genuine = await genuineDevices(c, userId, readDevices(reply.devices), cached?.devs);
      const root = userId === c.userId ? c.identity?.pgp.publicKey : genuine[0]?.bundle.pgpPublicKey;
      const allowed = await c.devices.allowedIds(userId, reply.manifest, root ?? null);
      const devs = genuine
        .filter(({ deviceId }) => !allowed || allowed.includes(deviceId))
        .filter(({ bundle }) => c.devices.isRootOf(userId, bundle.pgpPublicKey));
      c.devices.learnt(userId).devices = { devs, at: Date.now() };
      return devs;
    },

    async myDevices() {
      const reply = await c._get(registryPath(c.userId)).catch((): Fields => ({}));
      return listOf(reply.devices)
        .filter(isFields)
        .map(({ deviceId, name, addedAt, updatedAt, info }) => ({
          deviceId: String(deviceId),
          name: textOr(name, ''),
          addedAt: numberOr(addedAt, 0),
          updatedAt: numberOr(updatedAt, 0),
          current: deviceId === c.deviceId,
          ...(isFields(info) && { info }),
        }));
    },

    async revokeDevice(deviceId = c.deviceId ?? '') {
      const revoke = () => c._post(`${CLIENT}devices/revoke`, { deviceId });
      const end = () =>
        revoke().catch(async (error: unknown) => {
          if (!mayPassLater(error)) throw error;
          // The homeserver may have revoked the device at the first try, and only its answer was lost. Then the second
          // try finds no such device, which is a success.
          return { ...(await revoke()), ok: true };
        });
      if (deviceId === c.deviceId) return signOut(end);
      const reply = await end();
      noteRevoked(c, [deviceId], c.nowMs());
      delete c.devices.learnt(c.userId).devices;
      // If the new signed list can't be stored now, the next connect sees that the old one still names the revoked
      // device.
      await c.publishDeviceManifest().catch(() => null);
      return reply;
    },

    async fetchBundle(peerId, told) {
      const bundle = await servedBundle(c, peerId, told).catch((error: unknown) => {
        // For a deleted account the homeserver's refusal names the root key. With it, posts of that account can still
        // be checked.
        const root = error instanceof RequestError && nonEmpty(error.pgpPublicKey);
        if (root) c.devices.meet(peerId, fingerprintOf(root));
        throw error;
      });
      if (bundle.identityKeySignature && !(await hasSignedIdentity(bundle))) {
        throw new AppError(`Подпись identity-ключа от ${peerId} НЕ прошла проверку — возможна атака MITM`, {
          code: 'untrusted',
        });
      }
      if (!c.devices.meet(peerId, fingerprintOf(bundle.pgpPublicKey)))
        throw new AppError(KEY_CHANGED, { code: 'key-changed' });
      c.devices.learnt(peerId).account = { bundle, at: Date.now() };
      return bundle;
    },
  } satisfies Partial<DevicesMembers>;
}
