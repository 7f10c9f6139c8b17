/** Lays out a program as it is installed on a server: plain JavaScript that needs Node.js and nothing else. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { build } from 'esbuild';
import type { Program } from '../programs.ts';
import { layCode } from './lay-code.ts';
import { manifestOf, PACKAGES } from './own-code.ts';

const writeJson = (file: string, value: object): void =>
  writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);

export const versionOf = ({ package: name, version }: Program): string =>
  version === 'VERSION'
    ? readFileSync(join(PACKAGES, '..', version), 'utf8').trim()
    : manifestOf(name).version;

/** Makes `start.mjs`, one file without imports. Updates never replace it, so it can bring the former release back. */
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
 * Lays out a release. All that the program imports lies inside `packages`, since an update only renames the few files
 * and folders at the top.
 */
export async function layProgram(
  program: Program,
  folder: string,
  { version, key }: { version: string; key: string },
): Promise<void> {
  const { package: name, entry, bundle, files = {} } = program;
  const own = join('packages', name);
  await layCode({
    package: name,
    entries: [relative(own, entry)],
    folder: join(folder, own),
    others: join(folder, 'packages/node_modules'),
    version,
    key,
  });
  await layStarter(folder);
  const installer = join(PACKAGES, name, 'install.sh');
  if (existsSync(installer))
    writeFileSync(join(folder, 'install.sh'), readFileSync(installer), { mode: 0o755 });
  writeFileSync(join(folder, 'VERSION'), `${version}\n`);
  for (const [path, content] of Object.entries(files)) writeJson(join(folder, path), content);
  writeJson(join(folder, 'package.json'), {
    name: bundle,
    version,
    private: true,
    type: 'module',
    scripts: { start: `node start.mjs ${entry}` },
    dependencies: {},
  });
}
