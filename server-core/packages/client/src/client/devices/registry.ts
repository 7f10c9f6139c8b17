/** Reads the homeserver's device registry and checks that each device's keys are signed. */
import { fingerprintOf, verifyPreKeyBundle } from '@tarvesk/crypto';
import { type Fields, isFields, listOf, textOr } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { DeviceBundle } from '../types/keys.ts';
import type { Device, RootedDevice } from './types.ts';

/** How an identity key shows in events. */
export const identityKeyMark = (identityKey: unknown): string => `ik:${textOr(identityKey, '').slice(0, 32)}`;

/** The texts of a bundle are proven by its signatures: whoever uses one has verified it. */
export const listedDevices = (reply: Fields): Device[] =>
  listOf(reply.devices).flatMap((row) =>
    isFields(row) && row.deviceId && isFields(row.bundle)
      ? [{ deviceId: String(row.deviceId), bundle: row.bundle as unknown as DeviceBundle }]
      : [],
  );

const SIGNED = [
  'pgpPublicKey',
  'identityKey',
  'identityKeySignature',
  'signedPreKey',
  'signedPreKeySignature',
] as const;

const sameKeys = (a: DeviceBundle, b: DeviceBundle): boolean =>
  SIGNED.every((field) => a[field] === b[field]);

/** Keeps the devices whose keys carry valid signatures; `known` ones were checked before. */
export async function signedDevices(
  c: Client,
  userId: string,
  devices: readonly Device[],
  known: readonly Device[] = [],
): Promise<RootedDevice[]> {
  const checked = await Promise.all(
    devices.map(async ({ deviceId, bundle }) => {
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
    }),
  );
  return checked.flat();
}
