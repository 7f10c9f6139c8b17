/** The signed device list: which devices an account vouches for, so that a homeserver can neither add nor revive one. */
import { AppError } from '@tarvesk/basics';
import { pgpSign, pgpVerify, utf8 } from '@tarvesk/crypto';
import { CLIENT, fieldsOf, listOf, numberOr } from '@tarvesk/wire';
import { registryPath } from '../net/paths.ts';
import { readDevices, readManifest } from '../outside.ts';
import type { Client } from '../types/client.ts';
import type { DeviceManifest } from '../types/state.ts';
import { askAgain } from './known.ts';
import { genuineDevices } from './registry.ts';
import type { Devices, DevicesMembers } from './types.ts';

const MAX_IDS = 64;
const MAX_AHEAD_MS = 300_000;
/** The name under which revoked own devices are saved, among the lists of users. No user can have it. */
const REVOKED = '|revoked';

export const devManText = (userId: string, ts: number, ids: readonly string[]): string =>
  `tarvesk/devices|${userId}|${ts}|${ids.join(',')}`;

/** A list from the future counts as signed now. Else every newer list would be refused until that time has come. */
const notAhead = (ts: number): number => Math.min(ts, Date.now());

/** Whether a signed list bears a time in the future, from a clock that was ahead. Peers refuse such a list. */
export const isAhead = (c: Client, manifest: unknown): boolean =>
  numberOr(fieldsOf(manifest).ts, 0) > c.nowMs() + MAX_AHEAD_MS;

/** Remembers which of the user's devices were revoked, and when. The homeserver may go on listing them. */
export function noteRevoked(c: Client, gone: readonly string[], at: number): void {
  const revoked = c.devices.learnt(REVOKED);
  const known = revoked.list;
  const ids = [...new Set([...(known?.ids ?? []), ...gone])].slice(-MAX_IDS);
  if (gone.length > 0) revoked.list = { ts: notAhead(Math.max(at, known?.ts ?? 0)), ids, sig: '' };
}

export function deviceManifest(c: Client) {
  function accept(userId: string, manifest: DeviceManifest): string[] {
    const learnt = c.devices.learnt(userId);
    const previous = learnt.list;
    learnt.list = { ...manifest, ts: Math.max(notAhead(manifest.ts), previous?.ts ?? 0) };
    if (userId !== c.userId) return manifest.ids;

    const revoked = c.devices.learnt(REVOKED).list;
    // A later list that names a revoked device means that the device has signed in again: only own devices can sign a
    // list.
    if (revoked && manifest.ts > notAhead(revoked.ts)) {
      revoked.ids = revoked.ids.filter((id) => !manifest.ids.includes(id));
    }
    const gone = previous?.ids.filter((id) => !manifest.ids.includes(id)) ?? [];
    noteRevoked(c, gone, manifest.ts);
    return manifest.ids;
  }

  /**
   * The time for a new signed list: later than that of the stored one, or the homeserver refuses it. A stored time far
   * in the future is passed over, since peers refuse that list.
   */
  function signingTime(stored: unknown): number {
    const now = Math.floor(c.nowMs());
    const next = Math.floor(numberOr(fieldsOf(stored).ts, 0)) + 1;
    return next > Math.max(now, Date.now()) + MAX_AHEAD_MS ? now : Math.max(now, next);
  }

  return {
    async publishDeviceManifest() {
      const { deviceId, identity, userId } = c;
      if (!deviceId || !identity || c._keysMissing) return null;
      // Without the registry the new list would name only this device, and nobody would write to the user's other
      // devices.
      const reply = await c._get(registryPath(userId));
      if (!Array.isArray(reply.devices)) throw new AppError('devices: нет списка', { code: 'server-error' });

      const root = identity.pgp;
      await c.devices.allowedIds(userId, reply.manifest, root.publicKey);
      const own = await genuineDevices(c, userId, readDevices(reply.devices));
      const revoked = c.devices.learnt(REVOKED).list?.ids ?? [];
      const others = own.map((device) => device.deviceId).filter((id) => !revoked.includes(id));
      const ids = [...new Set([...others, deviceId])].sort();
      const ts = signingTime(reply.manifest);
      const sig = await pgpSign(root.privateKey, utf8(devManText(userId, ts, ids)));

      const manifest = { ts, ids, sig };
      await c._post(`${CLIENT}devices/manifest`, manifest);
      if (ts >= (c.devices.learnt(userId).list?.ts ?? 0)) accept(userId, manifest);
      askAgain(c, userId);
      return manifest;
    },

    devices: {
      isManifestStale(reply) {
        if (!reply || reply.isNew === true || reply.manifest === false) return true;
        if (!Array.isArray(reply.manifestIds)) return false;
        const signed = new Set(reply.manifestIds.map(String));
        // The stored list still names a revoked device, so the newer list has not reached the homeserver.
        if (c.devices.learnt(REVOKED).list?.ids.some((id) => signed.has(id))) return true;
        return [c.deviceId, ...listOf(reply.deviceIds)].some((id) => !signed.has(String(id)));
      },

      async allowedIds(userId, value, rootPgp) {
        const kept = (): string[] | null => c.devices.learnt(userId).list?.ids ?? null;
        const known = c.devices.learnt(userId).list;
        // The known list may bear a time in the future, if this device's clock was ahead when the list came.
        if (known) known.ts = notAhead(known.ts);
        const manifest = readManifest(value);
        // If the homeserver has lost the list, or shows an older one, the known list stays in force. Else revoked
        // devices would come back.
        if (!manifest || !rootPgp || manifest.sig === known?.sig) return kept();
        if (manifest.ts < (known?.ts ?? 0)) return kept();
        if (isAhead(c, manifest)) return kept();

        const { ts, ids, sig } = manifest;
        const signed = await pgpVerify(rootPgp, utf8(devManText(userId, ts, ids)), sig).catch(() => false);
        if (!signed) c._log(`[devices] подпись списка устройств ${userId} не сошлась, список не принят`);
        // While the signature was checked, another request may have brought a later list.
        if (!signed || ts < (c.devices.learnt(userId).list?.ts ?? 0)) return kept();
        return accept(userId, manifest);
      },
    },
  } satisfies Partial<DevicesMembers> & { devices: Partial<Devices> };
}
