/** Reads the homeserver's device registry and checks that each device's keys are signed. */
import { AppError, inParallel } from '@tarvesk/basics';
import { fingerprintOf, verifyPreKeyBundle } from '@tarvesk/crypto';
import { fieldsOf, listOf } from '@tarvesk/wire';
import { bundlePath } from '../net/paths.ts';
import { readBundle } from '../outside.ts';
import type { Client } from '../types/client.ts';
import type { DeviceBundle, PublicBundle } from '../types/keys.ts';
import type { Device } from './types.ts';

/** Warns the host app of a device key that the user's root key has not signed. Only `blocked` keys are not used. */
export function reportUnsigned(
  c: Client,
  userId: string,
  deviceId: string | null,
  identityKey: string,
  blocked: boolean,
): void {
  const newFp = `ik:${identityKey.slice(0, 32)}`;
  c.devices.reportKey({ kind: 'key-unverified', userId, deviceId, newFp, blocked });
}

/** The account's keys as the homeserver shows them now, taken from `told` if another answer has just brought them. */
export async function servedBundle(c: Client, userId: string, told?: unknown): Promise<PublicBundle> {
  const bundle = readBundle(fieldsOf(told).bundle) ?? readBundle(await c._get(bundlePath(userId)));
  if (!bundle) throw new AppError('Сервер не отдал ключ собеседника', { code: 'no-keys' });
  return bundle;
}

/** The fingerprint of the account's root, as users compare it. */
export const servedRoot = async (c: Client, userId: string): Promise<string> =>
  fingerprintOf((await servedBundle(c, userId)).pgpPublicKey);

const SIGNED = [
  'pgpPublicKey',
  'identityKey',
  'identityKeySignature',
  'signedPreKey',
  'signedPreKeySignature',
] as const;

const sameKeys = (a: DeviceBundle, b: DeviceBundle): boolean =>
  SIGNED.every((field) => a[field] === b[field]);

/** So many devices are checked at once. A homeserver may list thousands, and all together would freeze the app. */
const CHECKED_AT_ONCE = 4;

/** The root that most devices have. Of two with the same count, the one that stands first in the list. */
const mostCommon = (roots: readonly string[]): string =>
  [...Map.groupBy(roots, (root) => root).values()].reduce((best, same) =>
    same.length > best.length ? same : best,
  )[0] ?? '';

/** The devices whose keys the contact's root key has signed: messages go only to them. `known`: already checked ones. */
export async function genuineDevices(
  c: Client,
  userId: string,
  devices: readonly Device[],
  known: readonly Device[] = [],
): Promise<Device[]> {
  const checked = await inParallel(devices, CHECKED_AT_ONCE, async ({ deviceId, bundle }) => {
    try {
      if (!known.some((device) => sameKeys(device.bundle, bundle))) await verifyPreKeyBundle(bundle);
      // A device that reads epoch keys gets none while its identity key is unsigned, so the host is told.
      if (!bundle.identityKeySignature && listOf(bundle.caps).includes('ek1'))
        reportUnsigned(c, userId, deviceId, bundle.identityKey, false);
      return [{ deviceId, bundle, root: fingerprintOf(bundle.pgpPublicKey) }];
    } catch {
      reportUnsigned(c, userId, deviceId, bundle.identityKey, true);
      return [];
    }
  });
  const signed = checked.flat();
  const roots = signed.map(({ root }) => root);
  // The known root key of a contact stays in use as long as one of the contact's devices still has it.
  const isKnown = userId === c.userId || roots.length === 0 || roots.includes(c.devices.rootOf(userId));
  if (!isKnown && !c.devices.meet(userId, mostCommon(roots))) return [];
  const oldFp = c.devices.rootOf(userId);
  return signed.flatMap(({ root: newFp, ...device }) => {
    if (newFp === oldFp) return [device];
    const change = { userId, deviceId: device.deviceId, oldFp, newFp, self: userId === c.userId };
    c.devices.reportKey({ kind: 'key-changed', ...change, extraDevice: true, blocked: true });
    return [];
  });
}
