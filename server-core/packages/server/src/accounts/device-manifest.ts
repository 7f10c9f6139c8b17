/** Keeps the newest device list that a user's app has signed. Only other users' apps can check the signature. */
import { AppError } from '@tarvesk/basics';
import { MAX_DEVICE_ID } from '@tarvesk/wire';
import type { AccountNeeds } from './needs.ts';

const MAX_DEVICES = 64;
const MAX_SIGNATURE = 8192;
const CLOCK_TOLERANCE_MS = 5 * 60_000;

export interface DeviceManifest {
  ts: number;
  ids: string[];
  sig: string;
}

function readManifest({ ts, ids, sig }: Record<string, unknown>): DeviceManifest | null {
  if (typeof ts !== 'number' || !Number.isFinite(ts) || !Array.isArray(ids)) return null;
  if (typeof sig !== 'string' || sig.length > MAX_SIGNATURE) return null;
  const kept = ids.slice(0, MAX_DEVICES).map(String);
  return kept.every((id) => id.length <= MAX_DEVICE_ID) ? { ts, ids: kept, sig } : null;
}

export function createDeviceManifests({ store, now, delivery: { devManifestOf } }: AccountNeeds) {
  return {
    save(userId: string, fields: Record<string, unknown>): void {
      const manifest = readManifest(fields);
      if (!manifest) throw new AppError('Нужны ts, ids[], sig', { status: 400 });
      // Other apps refuse a list that is dated far ahead. Once stored, it would also keep out the right ones that
      // follow.
      const latest = now() + CLOCK_TOLERANCE_MS;
      if (manifest.ts > latest) throw new AppError('манифест из будущего: проверьте часы', { status: 400 });
      const stored = Number(devManifestOf(userId)?.ts);
      if (manifest.ts < stored && stored <= latest) {
        throw new AppError('манифест старее сохранённого', { status: 409 });
      }
      store._meta(`devman:${userId}`, JSON.stringify(manifest));
    },
  };
}
