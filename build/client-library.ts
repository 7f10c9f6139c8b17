/**
 * Makes the client library as a package that any project can install: JavaScript with types and source maps, together
 * with the packages of this repository that it needs. `npm run build` leaves it in `dist/`, ready for `npm install
 * FILE`.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildPageScripts } from '../server-core/packages/client/build/page-scripts.ts';
import { npmCall } from './npm.ts';
import { type Manifest, manifestOf } from './release/own-code.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const INSIDE = ['wire', 'basics', 'crypto', 'network', 'transport'];

const isOurs = (name: string): boolean => name.startsWith('@tarvesk/');
const compiled = (source: string): string => source.replace(/\.ts$/, '.js');
const withTypes = (source: string) => ({
  types: source.replace(/\.ts$/, '.d.ts'),
  default: compiled(source),
});

/** The package.json of a published package. It names compiled files, and nothing that only this repository's tests import. */
function published(manifest: Manifest): object {
  const { name, version, description, engines, type, exports, imports = {}, dependencies = {} } = manifest;
  const { './inside': _, ...open } = exports;
  const conditions = (targets: Record<string, string>) =>
    Object.fromEntries(Object.entries(targets).map(([condition, file]) => [condition, compiled(file)]));
  const ours = Object.keys(dependencies).filter(isOurs);
  return {
    name,
    version,
    description,
    engines,
    type,
    // Tells bundlers that they may leave out modules which a page doesn't use.
    sideEffects: false,
    exports: Object.fromEntries(Object.entries(open).map(([path, file]) => [path, withTypes(file)])),
    imports: Object.fromEntries(
      Object.entries(imports).map(([path, targets]) => [path, conditions(targets)]),
    ),
    dependencies: Object.fromEntries(
      Object.entries(dependencies).map(([other, range]) => [other, isOurs(other) ? version : range]),
    ),
    ...(ours.length > 0 && { bundleDependencies: ours }),
  };
}

/** Corrects imports in the files with types: the compiler leaves the ending `.ts` there. */
function pointTypesAtScripts(folder: string): void {
  for (const file of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.d.ts')) continue;
    const path = join(folder, file);
    writeFileSync(path, readFileSync(path, 'utf8').replace(/(['"]\.{1,2}\/[^'"]+)\.ts(['"])/g, '$1.js$2'));
  }
}

function lay(name: string, manifest: object, folder: string): void {
  cpSync(join(root, 'dist/compiled', name), folder, { recursive: true });
  pointTypesAtScripts(folder);
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest, null, 2));
}

/** Returns the path of the package file. */
export async function buildClientLibrary(): Promise<string> {
  const dist = join(root, 'dist');
  for (const part of ['compiled', 'client']) rmSync(join(dist, part), { recursive: true, force: true });
  execFileSync(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-p', join(root, 'build')], {
    stdio: 'inherit',
  });

  const inside = INSIDE.map(manifestOf);
  const client = manifestOf('client');
  // The client's package names the dependencies of all packages inside it, since npm doesn't look into those.
  const needed = Object.assign({}, ...inside.map(({ dependencies }) => dependencies), client.dependencies);
  const folder = join(dist, 'client');
  lay('client', published({ ...client, dependencies: needed }), folder);
  for (const manifest of inside) {
    lay(
      manifest.name.replace('@tarvesk/', ''),
      published(manifest),
      join(folder, 'node_modules', manifest.name),
    );
  }
  cpSync(join(root, 'docs/client-library.md'), join(folder, 'README.md'));
  cpSync(join(root, 'docs/messenger.ts'), join(folder, 'messenger.ts'));
  const pages = join(folder, 'page-scripts');
  mkdirSync(pages);
  await buildPageScripts(pages);

  const [packed] = JSON.parse(
    execFileSync(...npmCall('npm', ['pack', '--json', '--pack-destination', dist]), {
      cwd: folder,
      encoding: 'utf8',
    }),
  );
  return join(dist, packed.filename);
}

if (import.meta.main)
  console.log(
    process.argv.length > 2
      ? 'npm run build\n\nMakes the client library as a package, in dist. docs/client-library.md tells how to use it.'
      : await buildClientLibrary(),
  );
