/** Finds the desktop application's packages that `npm run app -- --package` has made. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { cmpVersion, type Platform } from '@tarvesk/network/releases';

const ENDINGS: readonly (readonly [Platform, RegExp])[] = [
  ['mac', /\.dmg$/],
  ['win', /\.exe$/],
  ['linux', /\.AppImage$/],
];
const VERSION = /\d+(\.\d+)+/;

/** The packages of the newest version, which stands in their names. Null when there are none. */
export function desktopPackages(folder: string) {
  const found = (existsSync(folder) ? readdirSync(folder) : []).flatMap((name) => {
    const platform = ENDINGS.find(([, ending]) => ending.test(name))?.[0];
    const version = VERSION.exec(name)?.[0];
    return platform && version ? { platform, name, version, path: join(folder, name) } : [];
  });
  const version = found
    .map((one) => one.version)
    .sort(cmpVersion)
    .at(-1);
  if (!version) return null;
  const packages = found.filter((one) => one.version === version);
  const platforms = packages.map(({ platform }) => platform);
  const twice = platforms.find((platform, at) => platforms.indexOf(platform) !== at);
  // The manifest has one package for each system. With two, some computers would get the one for another processor.
  if (twice) throw new Error(`${folder}: only one ${twice} package can be released, and there are several`);
  return { version, packages };
}
