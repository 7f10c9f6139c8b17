/** Trust on first use: pins each user's root key, refuses a verified contact's changed key and tells the host. */
import { AppError } from '@tarvesk/basics';
import { fingerprintOf } from '@tarvesk/crypto';
import { fieldsOf, listOf, numberOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import type { Client } from '../types/client.ts';
import { servedBundle } from './registry.ts';
import type { Devices, DevicesMembers, RootedDevice } from './types.ts';

export const KEY_CHANGED = 'Ключ собеседника сменился — сверьте код безопасности';

/** What was shown under another root says nothing of this one: neither its devices nor the list of them. */
export function pinRoot(c: Client, userId: string, fp: string): void {
  if (c.pins[userId] !== fp) {
    c._devCache.delete(userId);
    delete c._devMan[userId];
  }
  c.pins[userId] = fp;
}

/** A tie goes to the fingerprint that stands first in the list. */
function mostCommon(fingerprints: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const fp of fingerprints) counts.set(fp, (counts.get(fp) ?? 0) + 1);
  return [...counts].reduce((best, entry) => (entry[1] > best[1] ? entry : best), ['', 0])[0];
}

export function keyPinning(c: Client) {
  /** Key events from before the host set its event sink. */
  const waiting: Parameters<Client['devices']['reportKey']>[0][] = [];

  /** True when the new root may be used: the pin has moved then. A verified contact's change waits for the user. */
  function rootChanged(userId: string, deviceId: string | null, oldFp: string, newFp: string): boolean {
    const verified = userId in c.verified;
    c.devices.reportKey({ kind: 'key-changed', userId, deviceId, oldFp, newFp, verified, blocked: verified });
    if (verified) c._keyWarnings[userId] = [...new Set([...(c._keyWarnings[userId] ?? []), newFp])];
    if (verified) return false;
    pinRoot(c, userId, newFp);
    // Whoever restores his account keeps his root, so this may be somebody else.
    c.epoch.startAnew(userId);
    c.strangers.delete(userId);
    return true;
  }

  function pinFirst(userId: string, fp: string): void {
    c.pins[userId] = fp;
    c.strangers.add(userId);
  }

  /** The root that the user's devices must carry, or null when none may be used. */
  function rootOf(userId: string, fingerprints: readonly string[]): string | null {
    if (userId === c.userId) return c.fingerprint ?? null;
    const common = mostCommon(fingerprints);
    const pin = c.pins[userId];
    if (!pin) pinFirst(userId, common);
    if (!pin) return common;
    if (fingerprints.includes(pin)) return pin;
    return rootChanged(userId, null, pin, common) ? common : null;
  }

  return {
    async acceptKeyChange(userId, newFp) {
      const { pgpPublicKey: root } = await servedBundle(c, userId);
      const fp = fingerprintOf(root);
      const wasShown = c.pins[userId] === fp;
      const warnings = newFp ? [newFp] : (c._keyWarnings[userId] ?? []);
      const isCompared = warnings.length === 1 && warnings[0] === fp;
      // The homeserver chooses what it serves now: a verified contact's key is what the user has compared.
      if (!isCompared && (!c.devices.isPinned(userId, root, null) || newFp))
        throw new AppError(KEY_CHANGED, { code: 'key-changed' });
      delete c._keyWarnings[userId];
      pinRoot(c, userId, fp);
      if (isCompared || wasShown) c.epoch.trust(userId, !wasShown);
      c.strangers.delete(userId);
      c.epoch.backupSoon();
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
        if (!pin) pinFirst(userId, fp);
        return !pin || pin === fp || rootChanged(userId, deviceId, pin, fp);
      },

      takeCompared(compared) {
        for (const [userId, entry] of Object.entries(fieldsOf(compared))) {
          const [newFp, at] = listOf(entry);
          const oldFp = c.pins[userId];
          const knownAt = Math.max(c.comparedAt.get(userId) ?? 0, c.newRoots.get(userId) ?? 0);
          if (typeof newFp !== 'string' || userId in c.verified || numberOr(at, 0) <= knownAt) continue;
          c.comparedAt.set(userId, numberOr(at, 0));
          if (oldFp && oldFp !== newFp) rootChanged(userId, null, oldFp, newFp);
          else pinRoot(c, userId, newFp);
          c.strangers.delete(userId);
        }
      },

      isRootOf(userId, pgpPublicKey) {
        const root = userId === c.userId ? c.fingerprint : c.pins[userId];
        return !root || fingerprintOf(pgpPublicKey) === root;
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
    },
  } satisfies Partial<DevicesMembers> & { devices: Partial<Devices> };
}
