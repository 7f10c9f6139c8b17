/**
 * `npm run release` makes the files of update mirrors: a signed manifest and an archive of each program, in `dist/releases`.
 * Without a release key it makes one first, and later releases of this checkout are signed with it too.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import {
  BUILD_SETTINGS,
  isNewer,
  type ReleasePackage,
  sha256Hex,
  signManifest,
} from '@tarvesk/network/releases';
import { readIfPresent } from '@tarvesk/platform';
import { PROGRAMS, type Program } from './programs.ts';
import { desktopPackages } from './release/desktop.ts';
import { publicKeyOf, releaseKey } from './release/key.ts';
import { layProgram, versionOf } from './release/lay-program.ts';
import { zip } from './release/zip.ts';

const ROOT = join(import.meta.dirname, '..');

export interface ReleaseOptions {
  /** The folder that a mirror serves: `update/api/` has the manifests, `update/` the archives. */
  readonly folder: string;
  /** The private release key, hex. */
  readonly key: string;
  /** Replaces the program's own version. */
  readonly version?: string | undefined;
  readonly notes?: string | undefined;
  readonly log?: (line: string) => void;
}

function publishPackage(folder: string, name: string, data: Uint8Array): ReleasePackage {
  const path = join(folder, 'update', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, data);
  const url = `${BUILD_SETTINGS.mirrors.download}/update/${name}`;
  return { name, url, sha256: sha256Hex(data), size: data.length };
}

function publishManifest({ folder, key }: ReleaseOptions, name: string, manifest: object): void {
  const path = join(folder, 'update/api', name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${JSON.stringify(signManifest(manifest, key), null, 2)}\n`);
}

function archive(folder: string, top: string): Buffer {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort();
  return zip(
    files.map((path) => ({
      name: join(top, relative(folder, path)).replaceAll(sep, '/'),
      data: readFileSync(path),
      // Shell scripts always get the right to be run. Windows doesn't know that right, so a release made there would lack it.
      mode: path.endsWith('.sh') ? 0o100755 : statSync(path).mode,
    })),
  );
}

/**
 * Refuses a version lower than the last release: no installation would take it, and the mirrors would lose the newer one.
 */
export function assertNoneLower({ folder, version }: Pick<ReleaseOptions, 'folder' | 'version'>): void {
  for (const program of PROGRAMS) {
    const own = versionOf(program);
    const last = readIfPresent(join(folder, 'update/api', program.manifest));
    const next = version ?? own;
    for (const known of [own, last && JSON.parse(last).version])
      if (isNewer(known, next))
        throw new Error(`${program.name} has version ${known} already: who runs it would never take ${next}`);
  }
}

/** Makes archive and manifest of a program, and returns the archive's path. */
export async function releaseProgram(program: Program, options: ReleaseOptions): Promise<string> {
  const { folder, key, version = versionOf(program), notes = '' } = options;
  const { name, manifest, product, file } = program;
  const unpacked = join(folder, 'unpacked', name);
  rmSync(unpacked, { recursive: true, force: true });
  await layProgram(program, unpacked, { version, key: publicKeyOf(key) });
  const packed = publishPackage(folder, `${name}-${version}.zip`, archive(unpacked, name));
  publishManifest(options, manifest, { version, product, notes, files: { [file]: packed } });
  options.log?.(`${name} ${version}: ${((packed.size ?? 0) / 1e6).toFixed(1)} MB`);
  return join(folder, 'update', String(packed.name));
}

function releaseDesktop(options: ReleaseOptions): void {
  const found = desktopPackages(join(ROOT, 'dist/desktop'));
  if (!found) {
    options.log?.('desktop: no packages in dist/desktop, so there is no manifest for it');
    return;
  }
  const { version } = found;
  // A desktop package keeps the version that it was made with. Offered under a higher one, it would be installed again
  // and again.
  if (options.version && options.version !== version) {
    options.log?.(`desktop: dist/desktop has ${version}, so there is no manifest for ${options.version}`);
    return;
  }
  const files = Object.fromEntries(
    found.packages.map(({ platform, name, path }) => [
      platform,
      publishPackage(options.folder, name, readFileSync(path)),
    ]),
  );
  const { notes = '' } = options;
  publishManifest(options, 'manifest-server.json', { version, product: 'server', notes, files });
  options.log?.(`desktop ${version}: ${Object.keys(files).join(', ')}`);
}

const HELP = `
npm run release -- [--version 3.0.0] [--notes "What is new"]

Makes signed releases of all programs in dist/releases. Without --version each has its own.
TARVESK_RELEASE_KEY names the file of the key that signs them; docs/releases.md tells the rest.
`;

async function run(): Promise<void> {
  const { values } = parseArgs({
    options: {
      version: { type: 'string' },
      notes: { type: 'string' },
      help: { type: 'boolean', short: 'h' },
    },
  });
  if (values.help) return console.log(HELP.trim());
  const { version, notes } = values;
  // A version has only numbers. Updaters read any other part as 0, and would not install the release.
  if (version !== undefined && !/^\d+(\.\d+)*$/.test(version))
    throw new Error(`a version is numbers joined by dots, not "${version}"`);
  const log = (line: string) => console.log(line);
  const options = { version, notes, folder: join(ROOT, 'dist/releases'), key: releaseKey(log), log };
  assertNoneLower(options);
  for (const program of PROGRAMS) await releaseProgram(program, options);
  releaseDesktop(options);
  log(`in ${relative(process.cwd(), options.folder) || '.'}, signed by ${publicKeyOf(options.key)}`);
}

if (import.meta.main)
  await run().catch((error: unknown) => {
    console.error(errorMessage(error));
    process.exitCode = 1;
  });
