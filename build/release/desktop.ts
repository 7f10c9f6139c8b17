/** The desktop application's packages, as the packaging command leaves them. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Platform } from '@tarvesk/network/releases';

const ENDINGS: readonly (readonly [Platform, RegExp])[] = [
  ['mac', /\.dmg$/],
  ['win', /\.exe$/],
  ['linux', /\.AppImage$/],
];
const VERSION = /\d+(\.\d+)+/;

/** Null when there are none. Their version stands in their names. */
export function desktopPackages(folder: string) {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  const packages = ENDINGS.flatMap(([platform, ending]) => {
    const name = names.find((candidate) => ending.test(candidate));
    return name ? { platform, name, path: join(folder, name) } : [];
  });
  const [first] = packages;
  return first ? { packages, version: VERSION.exec(first.name)?.[0] ?? '' } : null;
}
