/** Reads the homeserver's device registry and checks that each device's keys are signed. */
import { AppError, inParallel } from '@tarvesk/basics';
import { fingerprintOf, verifyPreKeyBundle } from '@tarvesk/crypto';
import { listOf } from '@tarvesk/wire';
import { bundlePath } from '../net/paths.ts';
import { readBundle } from '../outside.ts';
import type { Client } from '../types/client.ts';
import type { DeviceBundle, PublicBundle } from '../types/keys.ts';
import type { Device, RootedDevice } from './types.ts';

/** How an identity key shows in events. */
export const identityKeyMark = (identityKey: string): string => `ik:${identityKey.slice(0, 32)}`;

/** The account's keys as the homeserver shows them now. */
export async function servedBundle(c: Client, userId: string): Promise<PublicBundle> {
  const bundle = readBundle(await c._get(bundlePath(userId)));
  if (!bundle) throw new AppError('Сервер не отдал ключ собеседника', { code: 'no-keys' });
  return bundle;
}

const SIGNED = [
  'pgpPublicKey',
  'identityKey',
  'identityKeySignature',
  'signedPreKey',
  'signedPreKeySignature',
] as const;

const sameKeys = (a: DeviceBundle, b: DeviceBundle): boolean =>
  SIGNED.every((field) => a[field] === b[field]);

/** A homeserver may list thousands: checked all at once, they would freeze the app for seconds. */
const CHECKED_AT_ONCE = 4;

/** Keeps the devices whose keys carry valid signatures; `known` ones were checked before. */
export async function signedDevices(
  c: Client,
  userId: string,
  devices: readonly Device[],
  known: readonly Device[] = [],
): Promise<RootedDevice[]> {
  const checked = await inParallel(devices, CHECKED_AT_ONCE, async ({ deviceId, bundle }) => {
    const warning = { userId, deviceId, newFp: identityKeyMark(bundle.identityKey) };
    try {
      if (!known.some((device) => sameKeys(device.bundle, bundle))) await verifyPreKeyBundle(bundle);
      // Without this signature nothing is sealed to the device, although it announces that it could open it.
      if (!bundle.identityKeySignature && listOf(bundle.caps).includes('ek1')) {
        c.devices.reportKey({ kind: 'key-unverified', ...warning });
      }
      return [{ deviceId, bundle, fp: fingerprintOf(bundle.pgpPublicKey) }];
    } catch {
      c.devices.reportKey({ kind: 'key-unverified', ...warning, blocked: true });
      return [];
    }
  });
  return checked.flat();
}
