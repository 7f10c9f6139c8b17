/** The first addresses of the network. Its maintainer signs them, so a program may take them from any source. */
import { DAY_MS } from '@tarvesk/basics';
import { hexToBytesStrict } from '@tarvesk/crypto/bytes';
import { curEpoch } from './blob.ts';
import { isSignedText, signText } from './signature.ts';

export interface BootstrapBundle {
  v: 1;
  seeds: readonly string[];
  /** The number of the bundle. One with a higher number replaces one with a lower. */
  epoch: number;
  notAfter: number;
  sig: string;
}

const LIFETIME_MS = 90 * DAY_MS;

const signedText = ({ seeds, epoch, notAfter }: Omit<BootstrapBundle, 'v' | 'sig'>): string =>
  JSON.stringify({ v: 1, seeds, epoch, notAfter });

export function makeBootstrapBundle(
  maintainerKey: string,
  seeds: readonly string[],
  {
    now = Date.now(),
    epoch = curEpoch(now),
    ttlMs = LIFETIME_MS,
  }: { epoch?: number; ttlMs?: number; now?: number } = {},
): BootstrapBundle {
  const bare = seeds.map((seed) => seed.replace(/\/+$/, '')).filter((seed) => seed !== '');
  const bundle = { seeds: [...new Set(bare)], epoch, notAfter: now + ttlMs };
  return { v: 1, ...bundle, sig: signText(hexToBytesStrict(maintainerKey), signedText(bundle)) };
}

const isSeed = (value: unknown): value is string => typeof value === 'string' && /^https?:\/\//.test(value);

/** Whether the value is a bundle that the maintainer has signed and that is still valid. Never throws. */
export function verifyBootstrapBundle(
  value: unknown,
  maintainerPub: string,
  now = Date.now(),
): value is BootstrapBundle {
  if (typeof value !== 'object' || value === null) return false;
  const { v, seeds, epoch, notAfter, sig } = value as Partial<Record<keyof BootstrapBundle, unknown>>;
  if (v !== 1 || !Array.isArray(seeds) || !seeds.every(isSeed)) return false;
  if (typeof epoch !== 'number' || typeof notAfter !== 'number' || now > notAfter) return false;
  return typeof sig === 'string' && isSignedText(maintainerPub, sig, signedText({ seeds, epoch, notAfter }));
}
