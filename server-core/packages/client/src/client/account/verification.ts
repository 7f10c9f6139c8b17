/** Safety numbers: two users compare them by another way than this network, and trust the key from then on. */
import { AppError } from '@tarvesk/basics';
import { fingerprintOf } from '@tarvesk/crypto';
import { KEY_CHANGED, pinRoot } from '../devices/key-pinning.ts';
import { servedBundle } from '../devices/registry.ts';
import type { Client } from '../types/client.ts';

export type SafetyNumber =
  | { readonly userId: string; readonly fingerprint: string; readonly self: true }
  /** `fingerprint`: of the key that the homeserver serves now. */
  | { readonly userId: string; readonly fingerprint: string; readonly pinned: string | null };

export interface VerificationMembers {
  /** What both users compare, by another way than this network. */
  getSafetyNumber(userId: string): Promise<SafetyNumber>;
  /** Call it once the user has compared the number shown before, also before a restart. Raises when the key has changed since. */
  markVerified(userId: string): Promise<string>;
  unverify(userId: string): void;
  verificationStatus(
    userId: string,
  ): Promise<{ status: 'unverified' | 'verified' | 'changed'; fingerprint: string }>;
}

export function verification(c: Client): VerificationMembers {
  const servedRoot = async (userId: string): Promise<string> =>
    fingerprintOf((await servedBundle(c, userId)).pgpPublicKey);

  /** While a number is compared the system may end the app. */
  function show(userId: string, fingerprints: readonly string[]): void {
    const before = c.comparing.get(userId) ?? [];
    c.comparing.set(userId, [...new Set(fingerprints)]);
    if (fingerprints.some((fp) => !before.includes(fp))) c.delivery.track({});
  }

  return {
    async getSafetyNumber(userId) {
      if (userId === c.userId) return { userId, fingerprint: c.fingerprint ?? '', self: true };
      const fingerprint = await servedRoot(userId);
      show(userId, [fingerprint]);
      return { userId, fingerprint, pinned: c.pins[userId] ?? null };
    },

    async markVerified(userId) {
      const shown = c.comparing.get(userId);
      if (!shown) throw new AppError('Сначала сверьте код безопасности', { code: 'bad-request' });
      const fingerprint = await servedRoot(userId);
      if (shown.some((fp) => fp !== fingerprint)) throw new AppError(KEY_CHANGED, { code: 'key-changed' });
      const pin = c.pins[userId];
      if (pin !== fingerprint) c.epoch.backupSoon();
      pinRoot(c, userId, fingerprint);
      c.epoch.trust(userId, pin !== undefined && pin !== fingerprint, true);
      delete c._keyWarnings[userId];
      c.strangers.delete(userId);
      return fingerprint;
    },

    unverify(userId) {
      delete c.verified[userId];
    },

    async verificationStatus(userId) {
      if (userId === c.userId) return { status: 'unverified', fingerprint: c.fingerprint ?? '' };
      const fingerprint = await servedRoot(userId);
      // Hosts ask for the state at any time, also while the user compares.
      show(userId, [...(c.comparing.get(userId) ?? []), fingerprint]);
      const confirmed = c.verified[userId];
      if (!confirmed) return { status: 'unverified', fingerprint };
      return { status: confirmed === fingerprint ? 'verified' : 'changed', fingerprint };
    },
  };
}
