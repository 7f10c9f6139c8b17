/** Trust on first use: pins each user's root key, refuses a verified contact's changed key and tells the host. */
import { fingerprintOf, hasSignedIdentity } from '@tarvesk/crypto';
import { mayPassLater, textOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { after } from '../../util/timers.ts';
import { bundlePath } from '../net/paths.ts';
import { RequestError } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { PublicBundle } from '../types/keys.ts';
import { identityKeyMark } from './registry.ts';
import type { Devices, DevicesMembers, RootedDevice } from './types.ts';

/** How often the owner of a handshake's key is asked for when nobody answers. */
const RETRIES = 10;
const RETRY_MS = 30_000;

export const KEY_CHANGED = 'Ключ собеседника сменился — сверьте код безопасности';

/** A tie goes to the fingerprint that stands first in the list. */
function mostCommon(fingerprints: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const fp of fingerprints) counts.set(fp, (counts.get(fp) ?? 0) + 1);
  return [...counts].reduce((best, entry) => (entry[1] > best[1] ? entry : best), ['', 0])[0];
}

type Needs = Pick<
  Client,
  | '_keyWarnings'
  | 'devices'
  | 'userId'
  | 'identity'
  | 'fingerprint'
  | 'pins'
  | 'verified'
  | 'deviceList'
  | 'fetchBundle'
  | '_devCache'
  | '_get'
  | 'link'
>;
type PinningApi = Pick<DevicesMembers, 'acceptKeyChange'> & {
  devices: Pick<
    Devices,
    'reportedKeys' | 'reportKey' | 'flushKeyEvents' | 'isPinned' | 'filterByRoot' | 'checkHandshakeSender'
  >;
};

export function keyPinning(c: Needs): PinningApi {
  /** Key events from before the host set its event sink. */
  const waiting: Parameters<Client['devices']['reportKey']>[0][] = [];

  /** True when the new root may be used: the pin has moved then. A verified contact's change waits for the user. */
  function rootChanged(userId: string, deviceId: string | null, oldFp: string, newFp: string): boolean {
    const verified = userId in c.verified;
    c.devices.reportKey({ kind: 'key-changed', userId, deviceId, oldFp, newFp, verified, blocked: verified });
    if (verified) c._keyWarnings[userId] = [...new Set([...(c._keyWarnings[userId] ?? []), newFp])];
    if (!verified) c.pins[userId] = newFp;
    return !verified;
  }

  /** The root that the user's devices must carry, or null when none may be used. */
  function rootOf(userId: string, fingerprints: readonly string[]): string | null {
    if (userId === c.userId) return c.fingerprint ?? null;
    const common = mostCommon(fingerprints);
    const pin = c.pins[userId];
    if (!pin) c.pins[userId] = common;
    if (!pin) return common;
    if (fingerprints.includes(pin)) return pin;
    return rootChanged(userId, null, pin, common) ? common : null;
  }

  /** A homeserver that writes in a user's name would also list its key, but cannot have the user's root sign it. */
  async function isListed(from: string, fromDevice: string | null, identityKey: string): Promise<boolean> {
    const vouchesFor = async (bundle: PublicBundle | undefined): Promise<boolean> =>
      bundle?.identityKey === identityKey && hasSignedIdentity(bundle);
    const devices = fromDevice ? await c.deviceList(from, { maxAgeMs: 0 }) : [];
    if (c._devCache.get(from)?.isUnknown) throw new RequestError('Список устройств не получен');
    const sender = devices.find(({ deviceId }) => deviceId === fromDevice);
    return (await vouchesFor(sender?.bundle)) || vouchesFor(await c.fetchBundle(from));
  }

  /** Without an answer nothing is known yet. A homeserver that never answers is reported all the same. */
  async function checkSender(
    from: string,
    fromDevice: string | null,
    identityKey: string,
    triesLeft: number,
  ): Promise<void> {
    try {
      if (await isListed(from, fromDevice, identityKey)) return;
    } catch (error) {
      if (triesLeft > 0 && error instanceof RequestError && mayPassLater(error)) {
        after(RETRY_MS, () => checkSender(from, fromDevice, identityKey, triesLeft - 1));
        return;
      }
    }
    const newFp = identityKeyMark(identityKey);
    c.devices.reportKey({ kind: 'key-unverified', userId: from, deviceId: fromDevice, newFp });
  }

  return {
    async acceptKeyChange(userId, newFp) {
      c._devCache.delete(userId);
      const bundle = await c._get(bundlePath(userId));
      const root = textOr(bundle.pgpPublicKey, '');
      if (!root) throw new Error('Сервер не отдал ключ собеседника');
      const fp = fingerprintOf(root);
      const warnings = newFp ? [newFp] : (c._keyWarnings[userId] ?? []);
      const isCompared = warnings.length === 1 && warnings[0] === fp;
      // The homeserver chooses what it serves now: a verified contact's key is what the user has compared.
      if (!isCompared && (!c.devices.isPinned(userId, root, null) || newFp)) throw new Error(KEY_CHANGED);
      delete c._keyWarnings[userId];
      c.pins[userId] = fp;
      if (userId in c.verified) c.verified[userId] = fp;
      return fp;
    },

    devices: {
      reportedKeys: new Set(),

      reportKey(event) {
        const key = `${event.userId}|${event.newFp}`;
        if (c.devices.reportedKeys.has(key)) return;
        c.devices.reportedKeys.add(key);
        waiting.push(event);
        c.devices.flushKeyEvents();
      },

      flushKeyEvents() {
        const tell = c.link.onEvent;
        if (!tell) return;
        for (const event of waiting.splice(0)) void attempt(() => tell({ ...event, at: Date.now() }));
      },

      isPinned(userId, pgpPublicKey, deviceId) {
        if (!userId || !pgpPublicKey) return true;
        const fp = fingerprintOf(pgpPublicKey);
        if (userId === c.userId) {
          const oldFp = c.fingerprint ?? '';
          if (fp === oldFp || pgpPublicKey === c.identity?.pgp.publicKey) return true;
          c.devices.reportKey({
            kind: 'key-changed',
            userId,
            deviceId,
            oldFp,
            newFp: fp,
            self: true,
            blocked: true,
          });
          return false;
        }
        const pin = c.pins[userId];
        if (!pin) c.pins[userId] = fp;
        return !pin || pin === fp || rootChanged(userId, deviceId, pin, fp);
      },

      filterByRoot(userId, devices) {
        if (devices.length === 0) return [];
        const root = rootOf(
          userId,
          devices.map(({ fp }) => fp),
        );
        if (root === null) return [];
        const self = userId === c.userId;
        return devices.filter(({ deviceId, fp }: RootedDevice) => {
          if (fp === root) return true;
          const change = { userId, deviceId, oldFp: root, newFp: fp };
          c.devices.reportKey({ kind: 'key-changed', ...change, self, extraDevice: true, blocked: true });
          return false;
        });
      },

      async checkHandshakeSender(from, fromDevice, identityKey) {
        if (!from || !identityKey) return;
        await checkSender(from, fromDevice, identityKey, RETRIES);
      },
    },
  };
}
