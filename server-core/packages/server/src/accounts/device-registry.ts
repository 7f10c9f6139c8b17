/** Publishes and revokes the devices of an account, and tells the user's other devices. */
import { AppError, textOr } from '@tarvesk/basics';
import {
  DEVICE_INFO_FIELDS,
  type DeviceInfo,
  fieldsOf,
  MAX_DEVICE_ID,
  type RealtimeFrame,
} from '@tarvesk/wire';
import type { AccountNeeds } from './needs.ts';
import { warnDevices } from './warn-devices.ts';
import { assertWeight } from './weight.ts';

const MAX_INFO_TEXT = 80;
const MAX_NAME = 200;

interface Publication {
  deviceId?: unknown;
  bundle?: unknown;
  name?: unknown;
  info?: unknown;
}

function readInfo(sent: unknown): DeviceInfo | undefined {
  const fields = fieldsOf(sent);
  const info: DeviceInfo = {};
  for (const field of DEVICE_INFO_FIELDS) {
    const value = fields[field];
    if (value != null) info[field] = String(value).slice(0, MAX_INFO_TEXT);
  }
  return Object.keys(info).length > 0 ? info : undefined;
}

const rootOf = (bundle: unknown): unknown => fieldsOf(bundle).pgpPublicKey;

export function createDeviceRegistry(needs: AccountNeeds) {
  const {
    store,
    now,
    delivery: { devManifestOf },
    live: { closeDeadLogins },
    pushWake: { forgetPush },
  } = needs;

  /** Ends a device's logins, sockets and wake-ups. True when the device was active until now. */
  function end(userId: string, token: string, deviceId: string, frame?: RealtimeFrame): boolean {
    const revoked = store.revokeDevice(userId, deviceId, token);
    closeDeadLogins(userId, frame, deviceId);
    forgetPush(userId, deviceId);
    return revoked;
  }

  return {
    revoke(userId: string, token: string, deviceId: unknown): boolean {
      if (typeof deviceId !== 'string' || !deviceId) throw new AppError('Нужен deviceId', { status: 400 });
      // By this message the device's app learns that another device has signed it out, and erases the messages that it
      // has stored.
      return end(userId, token, deviceId, { type: 'account', event: 'session-revoked', deviceId, at: now() });
    },

    /**
     * Takes the account's keys from a device that still has them, after this server had lost them. Devices with other
     * keys are signed out, and get the right ones when they sign in again. The caller has checked the password.
     */
    takeRoot(userId: string, token: string, publicBundle: unknown): void {
      const root = rootOf(publicBundle);
      if (!root) return;
      if (root !== rootOf(store.getUser(userId)?.publicBundle)) {
        store._tx(() => {
          store.putUser(userId, publicBundle);
          // The wallet key is made from the account's keys. After a change of these, the former wallet key no longer
          // counts.
          store._updateAccount(userId, { tovelPub: undefined });
          // The user's recovery phrase was lost with the account, or would bring back the wrong keys. The warning asks
          // him to make a new one.
          warnDevices(needs, userId, { event: 'phrase-refused' });
        });
      }
      const own = store.getToken(token)?.deviceId;
      for (const { deviceId, bundle } of store.getDevices(userId)) {
        if (deviceId !== own && rootOf(bundle) !== root) end(userId, token, deviceId);
      }
    },

    publish(userId: string, token: string, fields: Publication) {
      const deviceId = textOr(fields.deviceId, '');
      if (!deviceId || !fields.bundle) throw new AppError('Нужны deviceId и bundle', { status: 400 });
      if (deviceId.length > MAX_DEVICE_ID) throw new AppError('Слишком длинный deviceId', { status: 400 });
      assertWeight(fields.bundle, 'bundle');

      const isNew = !store.deviceIdsOf(userId).includes(deviceId);
      const name = textOr(fields.name, '').slice(0, MAX_NAME);
      const info = readInfo(fields.info);
      store._tx(() => {
        store.putDevice(userId, deviceId, fields.bundle, { name, info });
        // The user's other devices are warned even if this device's id is known. Somebody with a stolen password can
        // sign in under the id of an old device.
        if (store.bindTokenDevice(token, deviceId))
          warnDevices(needs, userId, { event: 'device-added', deviceId, name, ...(info && { info }) }, token);
      });
      const manifest = devManifestOf(userId);
      return {
        isNew,
        manifest: manifest !== null,
        ...(Array.isArray(manifest?.ids) ? { manifestIds: manifest.ids } : undefined),
        deviceIds: store.deviceIdsOf(userId),
      };
    },
  };
}
