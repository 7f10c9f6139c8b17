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

/** The user may be about to close the app. */
const BACKUP_MS = 2000;

/** In rooms, where each text needs the devices of many. */
export const DEVICES_MAX_AGE_MS = 60_000;

export function deviceLists(c: Client) {
  /**
   * "silent": his homeserver is. The own one may say so later than anybody waits, and an older one does by an empty list without
   * the signed one.
   */
  async function ask(userId: string): Promise<Fields | 'silent' | 'offline'> {
    try {
      const reply = await c._get(registryPath(userId));
      const isAnswer = listOf(reply.devices).length > 0 || reply.manifest !== undefined;
      return isAnswer ? reply : 'silent';
    } catch (error) {
      // A homeserver without a registry, or without that user.
      if (!c.net.mayPassLater(error)) return {};
      return codeOf(error) === 'offline' ? 'offline' : 'silent';
    }
  }

  /** The host hears nothing of it: it would take that for somebody else's doing, and keep all for the next login. */
  async function signOut(end: () => Promise<Fields>): Promise<Fields> {
    c.net.isAuthLost = true;
    // Whoever can't read its last texts yet asks the other devices, which answer those alone whom the backup names.
    await within(
      BACKUP_MS,
      c.epoch.storeBackup().catch(() => 0),
    );
    try {
      await end();
    } catch (error) {
      // Else the login had ended before.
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
        // Another's homeserver that is down is not waited for with each text.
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
          // Only the answer may have been lost: then the homeserver knows of no such active device any more.
          return { ...(await revoke()), ok: true };
        });
      if (deviceId === c.deviceId) return signOut(end);
      const reply = await end();
      noteRevoked(c, [deviceId], c.nowMs());
      delete c.devices.learnt(c.userId).devices;
      // The next connect finds that the stored list still names it.
      await c.publishDeviceManifest().catch(() => null);
      return reply;
    },

    async fetchBundle(peerId, told) {
      const bundle = await servedBundle(c, peerId, told).catch((error: unknown) => {
        // Of an account that has ended: what it has signed can still be checked.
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
