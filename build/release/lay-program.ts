/** One program as it is installed: plain JavaScript that needs Node and nothing else. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import { build } from 'esbuild';
import type { Program } from '../programs.ts';
import { layPackage, manifestOf, PACKAGES, packagesOf } from './own-code.ts';
import { layThirdParty } from './third-party.ts';

const writeJson = (file: string, value: object): void =>
  writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);

const THREAD = /new URL\('([^']+\.ts)', import\.meta\.url\)/g;

/** Modules that no import names. */
function threadsOf(name: string): string[] {
  const sources = join(PACKAGES, name, 'src');
  return readdirSync(sources, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith('.ts'))
    .flatMap(({ parentPath, name: file }) =>
      Array.from(readFileSync(join(parentPath, file), 'utf8').matchAll(THREAD), ([, thread = '']) =>
        join(parentPath, thread),
      ),
    );
}

function sourceOf({ entry }: Program): string {
  const script = join(PACKAGES, '..', entry);
  return existsSync(script) ? script : script.replace(/js$/, 'ts');
}

export const versionOf = ({ package: name, version }: Program): string =>
  version === 'VERSION'
    ? readFileSync(join(PACKAGES, '..', version), 'utf8').trim()
    : manifestOf(name).version;

/** One file without imports: no update replaces it, whatever becomes of the rest. */
async function layStarter(folder: string): Promise<void> {
  await build({
    entryPoints: [join(PACKAGES, 'updates/src/start/main.ts')],
    outfile: join(folder, 'start.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    charset: 'utf8',
    banner: {
      js: '/** `node start.mjs` starts the program of this folder. Updates never replace this file. */',
    },
  });
}

/**
 * Everything of a release but its guard lies in few names at the top, which an update replaces by renaming: what the
 * program imports stands inside `packages`.
 */
export async function layProgram(
  program: Program,
  folder: string,
  { version, key }: { version: string; key: string },
): Promise<void> {
  const packages = join(folder, 'packages');
  const others = join(packages, 'node_modules');
  const names = [...packagesOf(program.package)];
  for (const name of names) {
    const own = name === program.package;
    layPackage(name, own ? join(packages, name) : join(others, '@tarvesk', name), own ? version : undefined);
  }
  await layThirdParty([sourceOf(program), ...names.flatMap(threadsOf)], others);

  // A release takes updates from whoever has signed it.
  const updateKeys = [...new Set([key, ...BUILD_SETTINGS.updateKeys])];
  writeFileSync(
    join(others, '@tarvesk/network/src/releases/build-settings.js'),
    `export const BUILD_SETTINGS = ${JSON.stringify({ ...BUILD_SETTINGS, updateKeys }, null, 2)};\n`,
  );
  for (const [path, content] of Object.entries(program.files ?? {})) writeJson(join(folder, path), content);

  await layStarter(folder);
  const installer = join(PACKAGES, program.package, 'install.sh');
  if (existsSync(installer))
    writeFileSync(join(folder, 'install.sh'), readFileSync(installer), { mode: 0o755 });
  writeFileSync(join(folder, 'VERSION'), `${version}\n`);
  writeJson(join(folder, 'package.json'), {
    name: program.bundle,
    version,
    private: true,
    type: 'module',
    scripts: { start: `node start.mjs ${program.entry}` },
    dependencies: {},
  });
}
