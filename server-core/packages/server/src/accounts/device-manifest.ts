/**
 * Keeps the newest list of a user's devices, signed by his app. This server can't check the signature; other users'
 * apps do.
 */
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
      // A list that is dated far ahead is refused. Other users' apps would refuse it too, and it would keep out the
      // right lists that follow.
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
