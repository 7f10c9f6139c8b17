/** Safety numbers: two users compare them by another way than this network, and trust the key from then on. */
import { fingerprintOf } from '@tarvesk/crypto';
import { KEY_CHANGED, servedRoot } from '../devices/key-pinning.ts';
import type { Client } from '../types/client.ts';

export type SafetyNumber =
  | { readonly userId: string; readonly fingerprint: string; readonly self: true }
  /** `fingerprint`: of the key that the homeserver serves now. */
  | { readonly userId: string; readonly fingerprint: string; readonly pinned: string | null };

export interface VerificationMembers {
  getSafetyNumber(userId: string): Promise<SafetyNumber>;
  /** Call it once the user has compared the number shown before. Raises when the key has changed since. */
  markVerified(userId: string): Promise<string>;
  unverify(userId: string): void;
  verificationStatus(
    userId: string,
  ): Promise<{ status: 'unverified' | 'verified' | 'changed'; fingerprint: string }>;
}

export function verification(c: Client): VerificationMembers {
  /** What the user may have compared since he looked last: the homeserver chooses the key that it serves next. */
  const shown = new Map<string, Set<string>>();

  return {
    async getSafetyNumber(userId) {
      if (userId === c.userId) return { userId, fingerprint: c.fingerprint ?? '', self: true };
      const fingerprint = fingerprintOf(await servedRoot(c, userId));
      shown.set(userId, new Set([fingerprint]));
      return { userId, fingerprint, pinned: c.pins[userId] ?? null };
    },

    async markVerified(userId) {
      const fingerprint = fingerprintOf(await servedRoot(c, userId));
      if ([...(shown.get(userId) ?? [])].some((fp) => fp !== fingerprint)) throw new Error(KEY_CHANGED);
      // The known devices were chosen by the key that was trusted before.
      if (c.pins[userId] !== fingerprint) {
        c._devCache.delete(userId);
        c.epoch.backupSoon();
      }
      const pin = c.pins[userId];
      c.epoch.trust(userId, pin !== undefined && pin !== fingerprint);
      delete c._keyWarnings[userId];
      c.strangers.delete(userId);
      c.verified[userId] = fingerprint;
      c.pins[userId] = fingerprint;
      return fingerprint;
    },

    unverify(userId) {
      delete c.verified[userId];
    },

    async verificationStatus(userId) {
      // Hosts ask for the state at any time, also while the user compares.
      const before = shown.get(userId) ?? [];
      const { fingerprint } = await c.getSafetyNumber(userId);
      shown.set(userId, new Set([...before, fingerprint]));
      const confirmed = c.verified[userId];
      if (!confirmed) return { status: 'unverified', fingerprint };
      return { status: confirmed === fingerprint ? 'verified' : 'changed', fingerprint };
    },
  };
}
