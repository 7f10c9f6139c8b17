/** Lays out a program's code with all that it imports, as JavaScript that runs in any folder. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import { layPackage, packagesOf, sourcesOf } from './own-code.ts';
import { layThirdParty } from './third-party.ts';

const THREAD = /new URL\('([^']+\.ts)', import\.meta\.url\)/g;
const UNKNOWN_THREAD = /new Worker\((?!\s*new URL\(('[^']+\.ts', )?import\.meta\.url\))/;

/** The modules of worker threads. No import names them, so they are looked for in the code. */
function threadsOf(name: string): string[] {
  const sources = join(sourcesOf(name), 'src');
  return readdirSync(sources, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith('.ts'))
    .flatMap(({ parentPath, name: file }) => {
      const code = readFileSync(join(parentPath, file), 'utf8');
      // A thread that is started in another way isn't found: its modules would be missing in the release, and only
      // operators would notice.
      if (UNKNOWN_THREAD.test(code))
        throw new Error(`${join(parentPath, file)}: write new Worker(new URL('….ts', import.meta.url))`);
      return Array.from(code.matchAll(THREAD), ([, thread = '']) => join(parentPath, thread));
    });
}

export interface Code {
  /** A folder of `server-core/packages`, or `app`. */
  readonly package: string;
  /** The modules that are started, as they are named in a release: `src/main.js`. */
  readonly entries: readonly string[];
  /** The folder for the package itself. All others go to `others`, a folder `node_modules` inside or above it. */
  readonly folder: string;
  readonly others: string;
  readonly version: string;
  /** The public release key. The program takes only updates that are signed with its private half. */
  readonly key: string;
}

export async function layCode(code: Code): Promise<void> {
  const { package: program, folder, others, version, key } = code;
  const names = [...packagesOf(program)];
  for (const name of names) {
    if (name === program) layPackage(name, folder, version);
    else layPackage(name, join(others, '@tarvesk', name));
  }
  const sources = code.entries.map((entry) => {
    const script = join(sourcesOf(program), entry);
    return existsSync(script) ? script : script.replace(/js$/, 'ts');
  });
  await layThirdParty([...sources, ...names.flatMap(threadsOf)], others);

  // Packages read the version from the folder above all of them, as in the repository.
  writeFileSync(join(others, 'VERSION'), `${version}\n`);
  const updateKeys = [...new Set([key, ...BUILD_SETTINGS.updateKeys])];
  writeFileSync(
    join(others, '@tarvesk/network/src/releases/build-settings.js'),
    `export const BUILD_SETTINGS = ${JSON.stringify({ ...BUILD_SETTINGS, updateKeys }, null, 2)};\n`,
  );
}
